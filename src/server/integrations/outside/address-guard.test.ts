import { expect, onTestFinished, test, vi } from 'vitest';
import { startStubMcp } from '../../../../test/stub-mcp';
import { configFromEnv } from '../../core/config';
import { addressGuard, checkAddress } from './address-guard';
import { openGuardedFetch } from './guarded-fetch';

const names = vi.hoisted<Record<string, string>>(() => ({
  'public.example': '93.184.215.14',
  'login.example': '93.184.215.15',
  'inward.example': '127.0.0.1',
  'office.example': '10.0.0.7',
  'metadata.example': '169.254.169.254',
}));
vi.mock('node:dns/promises', () => ({ lookup: async (host: string) => [{ address: names[host] ?? host, family: 4 }] }));

const SHARED = { config: configFromEnv({ NUVRA_SERVER_HOST: '0.0.0.0' }) };
const PRIVATE = { config: configFromEnv({ NUVRA_SERVER_HOST: '0.0.0.0', NUVRA_PRIVATE_MCP: '1' }) };

/** Whether the last of the hosts may be reached, when each has named the next. */
async function reaches(ctx: typeof SHARED, ...hosts: string[]): Promise<boolean> {
  const urls = hosts.map((host) => new URL(`http://${host}/mcp`));
  const guard = addressGuard(ctx, urls[0]!);
  for (const url of urls.slice(0, -1)) await checkAddress(guard, url);
  return checkAddress(guard, urls.at(-1)!).then(
    () => true,
    () => false,
  );
}

test.each([
  [['public.example', '93.184.215.14', '[2606:4700::1111]', '[64:ff9b::5db8:d70e]'], true, true],
  [
    ['127.0.0.1', '2130706433', '0x7f.1', '[::1]', '[::ffff:127.0.0.1]', '[64:ff9b::7f00:1]', 'inward.example'],
    false,
    true,
  ],
  [['10.1.2.3', '172.16.0.1', '192.168.1.1', '100.64.0.1', '[fd12::1]', 'office.example'], false, true],
  [
    ['169.254.169.254', '[::ffff:a9fe:a9fe]', '[fe80::1]', '[fd00:ec2::254]', '100.100.100.200', 'metadata.example'],
    false,
    false,
  ],
  [['0.0.0.0', '[::]', '[::7f00:1]', '224.0.0.1', '255.255.255.255', '[2002:7f00:1::]'], false, false],
])('%j: reached from a shared server %s, with private addresses on %s', async (hosts, shared, own) => {
  for (const host of hosts)
    expect([await reaches(SHARED, host), await reaches(PRIVATE, host)], host).toEqual([shared, own]);
});

test.each([
  [['public.example', 'login.example'], true],
  [['public.example', '127.0.0.1'], false],
  [['public.example', 'inward.example'], false],
  [['office.example', 'inward.example'], true],
  [['office.example', 'login.example', 'office.example'], true],
  [['office.example', 'login.example', 'inward.example'], false],
])('a public server names only public addresses: %j %s', async (hosts, expected) => {
  expect(await reaches(PRIVATE, ...hosts)).toBe(expected);
});

test('the address that is really connected to counts, also when a name has turned inward since it was checked', async () => {
  const stub = await startStubMcp();
  onTestFinished(stub.stop);
  stub.intercept = vi.fn();
  const url = new URL(stub.url.replace('127.0.0.1', 'turning.example'));
  for (const ctx of [SHARED, PRIVATE]) {
    const guard = addressGuard(ctx, url);
    names['turning.example'] = '93.184.215.14';
    await checkAddress(guard, url);
    names['turning.example'] = '127.0.0.1';
    const out = await openGuardedFetch(guard);
    await expect(out.fetch(url)).rejects.toThrow('its own network');
    await expect(out.fetch(stub.url)).rejects.toThrow('may not be reached');
    out.close();
  }
  expect(stub.intercept).not.toHaveBeenCalled();
});
