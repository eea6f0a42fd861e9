/** For people without a picture; each is given one by their id. */
const AVATAR_COLORS = ['#4d9fff', '#3ecf8e', '#e8a23a', '#c084fc', '#f07070', '#38bdf8', '#a3e635', '#fb7185'] as const;

/** The same colour for one person everywhere. */
export function avatarColor(personId: string): string {
  let hash = 0;
  for (const letter of personId) hash = (hash * 31 + letter.charCodeAt(0)) >>> 0;
  return AVATAR_COLORS[hash % AVATAR_COLORS.length]!;
}
