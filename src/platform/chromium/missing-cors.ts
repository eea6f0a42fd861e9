export interface Header {
  name: string;
  value: string;
}

/**
 * The headers of a server's answer with those added that let pages of `pageOrigin` read it. Null when none is missing.
 */
export function withCorsHeaders(method: string, headers: Header[], pageOrigin: string): Header[] | null {
  const has = (name: string) => headers.some((header) => header.name.toLowerCase() === name);
  const missing: Header[] = [];
  let kept = headers;
  if (!has('access-control-allow-origin')) {
    kept = headers.filter((header) => header.name.toLowerCase() !== 'vary');
    missing.push({ name: 'Access-Control-Allow-Origin', value: pageOrigin }, { name: 'Vary', value: 'Origin' });
  }
  if (method === 'OPTIONS') {
    if (!has('access-control-allow-headers')) {
      const value = 'Authorization, Content-Type, X-Requested-With';
      missing.push({ name: 'Access-Control-Allow-Headers', value });
    }
    if (!has('access-control-allow-methods')) {
      const value = 'GET, POST, PUT, PATCH, DELETE, OPTIONS';
      missing.push({ name: 'Access-Control-Allow-Methods', value });
    }
  }
  return missing.length ? [...kept, ...missing] : null;
}
