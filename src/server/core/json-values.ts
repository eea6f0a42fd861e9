/** Parsing costs by the value, not by the byte: 30 MB of "[[[" take a minute, and as one text a moment. */
export const MAX_JSON_VALUES = 200_000;

const [QUOTE, BACKSLASH, COMMA, LIST, RECORD] = [...'"\\,[{'].map((sign) => sign.charCodeAt(0));

/** Whether a JSON text holds more values than we parse. One pass that builds nothing; it needn't be valid. */
export function hasTooManyValues(text: string, from = 0): boolean {
  if (text.length - from <= MAX_JSON_VALUES) return false;
  let values = 0;
  for (let at = from; at < text.length; at++) {
    const sign = text.charCodeAt(at);
    if (sign === QUOTE) at = endOfString(text, at);
    else if ((sign === COMMA || sign === LIST || sign === RECORD) && ++values > MAX_JSON_VALUES) return true;
  }
  return false;
}

/** The first quote after `start` that an even number of backslashes precedes. Files are crossed in one native search. */
function endOfString(text: string, start: number): number {
  for (let at = text.indexOf('"', start + 1); at >= 0; at = text.indexOf('"', at + 1)) {
    let backslashes = 0;
    while (text.charCodeAt(at - 1 - backslashes) === BACKSLASH) backslashes += 1;
    if (backslashes % 2 === 0) return at;
  }
  return text.length;
}
