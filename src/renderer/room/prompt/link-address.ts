/** The address that somebody means who typed this; empty for nothing. */
export function normalizeLinkUrl(raw: string): string {
  const typed = raw.trim();
  if (!typed || /^(https?:\/\/|mailto:|tel:)/i.test(typed)) return typed;
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(typed) ? `mailto:${typed}` : `https://${typed}`;
}
