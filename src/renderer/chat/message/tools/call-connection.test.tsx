// @vitest-environment jsdom
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../../testing/desktop';
import type { ToolsEntry } from '../../timeline/timeline';

/**
 * `vi.mock` is moved above the imports, so the function its factory hands out has to be created in
 * `vi.hoisted` to exist by then.
 */
const fetchConnections = vi.hoisted(() => vi.fn());
vi.mock('../../../api/integrations', () => ({ fetchConnections }));
// The group is imported dynamically because a static import would be evaluated before this call.
installDesktop();
const { ToolCallGroup } = await import('./tool-call-group');

// The reset drops recorded calls as well as prepared answers, so each test counts its requests
// from zero.
afterEach(() => {
  cleanup();
  fetchConnections.mockReset();
  vi.useRealTimers();
});

const LOGO = 'https://logos.example/mail.png';
const custom = (label: string, name: string) => ({ provider: 'custom', label, tools: [{ name }] });
/**
 * Both entries of `org` have the provider "custom", so only the tool's name can tell Billing from
 * Stock.
 */
const CONNECTIONS = {
  org: [custom('Billing', 'get_bill'), custom('Stock', 'get_item')],
  personal: [{ provider: 'plove_hub_gmail', label: 'Mine', tools: [], providerLogoUrl: LOGO }],
};

/** An open group with a call of each tool; a name without a provider is a built-in one. */
async function show(orgId: string, ...tools: string[]): Promise<HTMLElement> {
  const entries = tools.map((toolName): ToolsEntry => {
    // "gmail__list_mails" gives the provider "gmail" and the tool "list_mails"; "Bash" gives no
    // tool and hence no integration.
    const [provider, tool] = toolName.split('__') as [string, string?];
    const integration = tool ? { server: 'plove_hub', provider, tool } : undefined;
    const fields = { roomId: 'r', ts: 0, role: 'tool', status: 'streaming', content: '' } as const;
    return { type: 'tool', message: { ...fields, id: toolName, toolName, integration } };
  });
  return (await act(async () => render(<ToolCallGroup entries={entries} orgId={orgId} />))).container;
}

test('calls wear the logo and the name of their connection, from one request for all groups', async () => {
  fetchConnections.mockResolvedValue(CONNECTIONS);
  await show('a', 'Bash');
  expect(fetchConnections).not.toHaveBeenCalled();
  const mail = await show('a', 'gmail__list_mails');
  expect([...mail.querySelectorAll('img')].map(({ src }) => src)).toEqual([LOGO, LOGO]);
  const own = await show('a', 'custom__get_bill', 'custom__get_item', 'custom__get_lost');
  // No connection lists `get_lost`, so that call falls back to the general name.
  expect(own.textContent).toMatch(/Get Bill.*Billing.*Get Item.*Stock.*Get Lost.*Custom MCP/);
  expect(fetchConnections.mock.calls).toEqual([['a']]);
});

test('after a failed load the calls have their provider’s name, until a later group asks again', async () => {
  // Only `Date` is faked: the clock can be moved while promises and timers go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  fetchConnections.mockRejectedValueOnce(new Error('Away')).mockResolvedValue(CONNECTIONS);
  const first = await show('b', 'custom__get_bill');
  expect(first.textContent).toContain('Custom MCP');
  vi.setSystemTime(Date.now() + 10_000);
  await show('b', 'custom__get_item');
  // The first group is still mounted and isn't rendered again by the test, so this shows that the
  // later answer also reaches rows already on screen.
  expect(first.textContent).toContain('Billing');
});
