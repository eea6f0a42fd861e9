/** Whether a version comes after another one. */
export function isNewer(version: string, than: string): boolean {
  const [release = '', suffix = ''] = version.replace(/^v/, '').split(/-(.*)/);
  const [otherRelease = '', otherSuffix = ''] = than.replace(/^v/, '').split(/-(.*)/);
  const order = release.localeCompare(otherRelease, 'en', { numeric: true });
  if (order !== 0) return order > 0;
  // A version with a suffix ("2.0.0-beta.1") comes before the one without.
  if (!suffix || !otherSuffix) return !suffix && otherSuffix !== '';
  return suffix.localeCompare(otherSuffix, 'en', { numeric: true }) > 0;
}
