import { badInput, Failure } from '../core/failure';

/** Asks an outside service whether it takes a key, and gives its answer. A refusal is the key's fault, the rest isn't. */
export async function checkOutside(service: string, url: string, headers: Record<string, string>): Promise<unknown> {
  let response: Response;
  try {
    response = await fetch(url, {
      headers: { Accept: 'application/json', 'User-Agent': 'Nuvra', ...headers },
      redirect: 'error',
      signal: AbortSignal.timeout(15_000),
    });
  } catch {
    throw new Failure(502, `${service} can’t be reached right now. Try again later.`);
  }
  if ([401, 403, 404].includes(response.status)) throw badInput(`${service} doesn’t accept that.`);
  if (!response.ok) throw new Failure(502, `${service} couldn’t check that right now. Try again later.`);
  return response.json().catch(() => null);
}
