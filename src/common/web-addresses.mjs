// Plain JavaScript, because the server's worker thread reads it from the sources.
/** Letters of scripts in which no blank stands between an address and the next word, such as Chinese and Thai. */
const LETTERS = String.raw`\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}`;
/** Commas, full stops and brackets of Arabic, Hindi, Chinese and Japanese sentences. */
const SIGNS =
  String.raw`\u060c\u061b\u061f\u06d4\u0964\u0965` +
  String.raw`\u3001-\u3003\u3008-\u3011\u3014-\u301f\uff01-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff65`;

/**
 * A pattern for an address, or for its rest, up to a blank, one of the `others`, or the sentence around it. Such letters
 * belong to the address where they begin a part of it, as in "/wiki/日本".
 */
export const addressPattern = (others = '') =>
  `[^\\s${others}${SIGNS}${LETTERS}]*(?:(?<=[/.=#&+(_-])[${LETTERS}][^\\s${others}${SIGNS}]*)?`;

/** For a pattern: the characters beside which an address or a format begins and ends without a blank. */
export const UNSPACED = SIGNS + LETTERS;
const SENTENCE = new RegExp(`[${UNSPACED}]`, 'u');
/** Whether a character belongs to the sentence around an address, unless it begins a part of that. */
export const isOfSentence = (code) => SENTENCE.test(String.fromCharCode(code));

const WHOLE = new RegExp(`^https?://${addressPattern()}$`, 'iu');
/** Whether a text is one address from end to end. */
export const isAddress = (text) => WHOLE.test(text);
