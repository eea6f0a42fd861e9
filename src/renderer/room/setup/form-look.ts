/** All fields and buttons of the form have one height, since they stand side by side. */
export const fieldClass = 'h-9';

/** The buttons beside a field. */
export const buttonClass = 'h-9 bg-control text-sm hover:border-line-strong disabled:opacity-40';
