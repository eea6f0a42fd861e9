/** For people without a picture; each is given one by their id. */
export const AVATAR_COLORS = [
  '#4d9fff',
  '#3ecf8e',
  '#e8a23a',
  '#c084fc',
  '#f07070',
  '#38bdf8',
  '#a3e635',
  '#fb7185',
] as const;
