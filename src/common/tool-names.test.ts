import { describe, expect, it } from 'vitest';
import { claudeToolIntegration, opencodeToolIntegration, resolveMcpToolRef } from './tool-names';

describe('which provider a call reached', () => {
  it.each<[string, string, unknown, string, string]>([
    ['Sentry', 'find_issue', {}, 'sentry', 'find_issue'],
    ['plove-room', 'post', {}, 'plove', 'post'],
    ['plove_hub', 'call_tool', { name: 'Linear__create__issue' }, 'linear', 'create__issue'],
    ['plove_hub', 'call_tool', { name: 'whoami' }, 'plove', 'call_tool'],
    ['plove_hub', 'search_tools', { provider: ' GitHub ' }, 'github', 'search_tools'],
    ['plove_hub', 'search_tools', null, 'plove', 'search_tools'],
    ['my-plove-integrations', 'Slack__post', null, 'slack', 'post'],
  ])('%s %s %j', (server, tool, args, provider, reached) => {
    expect(resolveMcpToolRef(` ${server} `, tool, args)).toEqual({ server, provider, tool: reached });
  });
});

it('reads server and tool from the names that the tools make', () => {
  expect(claudeToolIntegration('mcp__my_server__a__b', {})).toEqual({
    server: 'my_server',
    provider: 'my_server',
    tool: 'a__b',
  });
  expect(claudeToolIntegration('Read', {})).toBeUndefined();
  const servers = ['plove_hub_call_tool', 'board_post', 'plove_other', 'search_tools', 'x__y', 'mcp__s__t', 'read'].map(
    (name) => opencodeToolIntegration(name, {})?.server,
  );
  expect(servers).toEqual(['plove_hub', 'plove_swarm', 'plove_room', 'plove_hub', 'plove_hub', 's', undefined]);
});
