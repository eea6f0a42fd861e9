/** The largest body, in bytes, that the API takes. Files travel in it as Base64. */
export const API_BODY_LIMIT = 48 * 1024 * 1024;
export const TOO_LARGE = 'That is too large to send.';
