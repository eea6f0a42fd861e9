/** The column of a screen, so that titles stand in the same place on all of them. */
export const PAGE_COLUMN_CLASS = 'mx-auto max-w-[1040px] p-5 @3xl:p-8';

/** For forms, whose lines would be too long: they begin at the column's left edge, as the title does. */
export const NARROW_CLASS = 'max-w-174';
