import type { KeyProvider } from '../../../../common/agent-tools';
import type { NamedKeyState } from '../../../../common/api/keys';
import type { ProviderKey } from '../../../../common/workspaces';
import * as api from '../../../api/keys';

export type SlotState = Pick<ProviderKey, 'configured' | 'hint'>;

interface SlotRequests {
  store: (orgId: string, apiKey: string) => Promise<SlotState>;
  clear: (orgId: string) => Promise<unknown>;
}

/** Each slot's answer calls its two fields by a name of its own. */
async function stateOf<Name extends string>(name: Name, request: Promise<NamedKeyState<Name>>): Promise<SlotState> {
  const answer: Record<string, unknown> = await request;
  return { configured: answer[`${name}Configured`] as boolean, hint: answer[`${name}Hint`] as string | null };
}

const SLOTS: Record<'team' | 'user', Record<KeyProvider, SlotRequests>> = {
  user: {
    cursor: { store: (_, key) => stateOf('userByok', api.setByokKey(key)), clear: api.clearByokKey },
    anthropic: {
      store: (_, key) => stateOf('userAnthropicByok', api.setAnthropicByokKey(key)),
      clear: api.clearAnthropicByokKey,
    },
    openai: { store: (_, key) => stateOf('userOpenaiByok', api.setOpenaiByokKey(key)), clear: api.clearOpenaiByokKey },
  },
  team: {
    cursor: { store: (org, key) => stateOf('cursorKey', api.setOrgCursorKey(org, key)), clear: api.clearOrgCursorKey },
    anthropic: {
      store: (org, key) => stateOf('anthropicKey', api.setOrgAnthropicKey(org, key)),
      clear: api.clearOrgAnthropicKey,
    },
    openai: { store: (org, key) => stateOf('openaiKey', api.setOrgOpenaiKey(org, key)), clear: api.clearOrgOpenaiKey },
  },
};

export const isTeamSlot = ({ owner }: ProviderKey): boolean => owner === 'team';

export const slotRequests = (slot: ProviderKey): SlotRequests =>
  SLOTS[isTeamSlot(slot) ? 'team' : 'user'][slot.provider];
