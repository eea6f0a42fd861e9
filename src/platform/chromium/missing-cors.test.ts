import { expect, test } from 'vitest';
import { withCorsHeaders } from './missing-cors';

const PAGES = 'http://nuvra.localhost';
type Fields = Record<string, string>;
const headers = (fields: Fields) => Object.entries(fields).map(([name, value]) => ({ name, value }));

test.each<{ name: string; method: string; given: Fields; expected: Fields | null }>([
  {
    name: 'an answer without any',
    method: 'GET',
    given: { 'Content-Type': 'text/plain', vary: 'Accept' },
    expected: { 'Content-Type': 'text/plain', 'Access-Control-Allow-Origin': PAGES, Vary: 'Origin' },
  },
  { name: 'an answer that has its own', method: 'GET', given: { 'access-control-allow-origin': '*' }, expected: null },
  {
    name: 'a preflight that allows an origin and nothing else',
    method: 'OPTIONS',
    given: { 'ACCESS-CONTROL-ALLOW-ORIGIN': '*', Vary: 'Accept', 'access-control-allow-methods': 'GET' },
    expected: {
      'ACCESS-CONTROL-ALLOW-ORIGIN': '*',
      Vary: 'Accept',
      'access-control-allow-methods': 'GET',
      'Access-Control-Allow-Headers': 'Authorization, Content-Type, X-Requested-With',
    },
  },
])('$name gets what is missing', ({ method, given, expected }) => {
  expect(withCorsHeaders(method, headers(given), PAGES)).toEqual(expected && headers(expected));
});
