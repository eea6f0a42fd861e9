/** All fields and buttons of the form have one height, since they stand side by side. */
export const fieldClass = 'h-9';
