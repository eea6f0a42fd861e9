/** The folders above a path, from the top, each with its own path. */
export function crumbs(path: string): { label: string; path: string }[] {
  const isWindows = /^[a-z]:[/\\]/i.test(path);
  const separator = isWindows ? '\\' : '/';
  let running = '';
  return path
    .split(/[/\\]+/)
    .filter(Boolean)
    .map((label, index) => {
      running = isWindows && index === 0 ? label : running + separator + label;
      // A drive alone means its current folder, not its root.
      return { label, path: isWindows && index === 0 ? running + separator : running };
    });
}
