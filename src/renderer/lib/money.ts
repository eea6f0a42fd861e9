/** What a field for dollars keeps of what is typed. */
export const moneyText = (typed: string): string => typed.replace(/[^\d.,]/g, '');

/**
 * The amount that was typed, NaN where it can't be told: a comma parts thousands before three digits, and stands for the
 * point before one or two last ones.
 */
export function readMoney(text: string): number {
  const typed = text.trim();
  if (/^[1-9]\d{0,2}(,\d{3})+(\.\d*)?$/.test(typed)) return Number(typed.replaceAll(',', ''));
  return typed === '' ? Number.NaN : Number(typed.replace(/^(\d*),(\d{1,2})$/, '$1.$2'));
}
