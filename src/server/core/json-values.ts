/** Parsing costs by the value, not by the byte: 30 MB of "[[[" take a minute, and as one text a moment. */
export const MAX_JSON_VALUES = 200_000;

const [QUOTE, BACKSLASH, COMMA, LIST, RECORD] = [...'"\\,[{'].map((sign) => sign.charCodeAt(0));

/** Whether a JSON text holds more values than we parse. One pass that builds nothing; it needn't be valid. */
export function hasTooManyValues(text: string, from = 0): boolean {
  if (text.length - from <= MAX_JSON_VALUES) return false;
  let values = 0;
  let inString = false;
  for (let at = from; at < text.length; at++) {
    const sign = text.charCodeAt(at);
    if (sign === QUOTE) inString = !inString;
    else if (inString) at += sign === BACKSLASH ? 1 : 0;
    else if ((sign === COMMA || sign === LIST || sign === RECORD) && ++values > MAX_JSON_VALUES) return true;
  }
  return false;
}
