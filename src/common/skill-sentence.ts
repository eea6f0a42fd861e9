/** A name between quotes, in one line. */
export const quoteLabel = (label: string) =>
  `"${label.replaceAll('"', "'").replace(/\s+/g, ' ').trim() || 'Untitled'}"`;

/** How an automation's instructions name a skill. It counts by its id: others may have one of that name. */
export const skillSentence = ({ id, name }: { id: string; name: string }) =>
  `Use the skill ${quoteLabel(name)} (id ${id}). Before you follow it, call plove_read_skill with skill "${id}" and read SKILL.md, then every other file that SKILL.md names.`;
