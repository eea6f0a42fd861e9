const withUnit = (value: number, unit: string) => value.toFixed(1).replace(/\.0$/, '') + unit;

/** "950", "1.2k", "46k", "1.2M". */
export function formatTokenCount(tokens: number): string {
  const count = Math.max(0, Math.round(tokens) || 0);
  if (count < 1000) return String(count);
  if (count < 10_000) return withUnit(count / 1000, 'k');
  return count < 1_000_000 ? `${Math.round(count / 1000)}k` : withUnit(count / 1_000_000, 'M');
}
