/**
 * What find in page and long lists tell each other. Such a list draws only what is near the view; the words of the rest
 * come into the page for as long as a search takes.
 */

/** At the document, before a search: lists put the words of undrawn rows into elements with `UNDRAWN_WORDS`. */
export const FIND_SEARCH_EVENT = 'nuvra-find-search';
export const UNDRAWN_WORDS = 'data-undrawn-words';

/** At such an element, with the text node of a match as its detail: the list draws that row at once. Bubbles. */
export const FIND_MATCH_EVENT = 'nuvra-find-match';

/** At an element that has just been drawn: its matches aren't marked yet. Bubbles. */
export const FIND_DRAWN_EVENT = 'nuvra-find-drawn';

/** The CSS highlight that marks the match on which the person stands, by a live range. */
export const FIND_ACTIVE = 'nuvra-find-active';
