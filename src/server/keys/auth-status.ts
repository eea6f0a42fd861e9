import type { KeyProvider } from '../../common/agent-tools';
import type { AuthStatus, NamedKeyState } from '../../common/api/keys';
import type { ServerContext } from '../core/app';
import { hostsAgents } from '../core/config';
import type { Workspace } from '../workspaces/workspace-of';
import { type KeyState, keyState } from './provider-keys';
import { signInModes } from './sign-in-modes';

export const namedKeyState = <Name extends string>(name: Name, { configured, hint }: KeyState) =>
  ({ [`${name}Configured`]: configured, [`${name}Hint`]: hint }) as NamedKeyState<Name>;

/** Which keys a person's agents could use in a workspace. */
export function authStatus(ctx: ServerContext, workspace: Workspace, personId: string): AuthStatus {
  const { db } = ctx;
  const shared = (provider: KeyProvider) => !workspace.isPersonal && keyState(db, workspace.id, provider).configured;
  return {
    ...namedKeyState('userByok', keyState(db, personId, 'cursor')),
    ...namedKeyState('userAnthropicByok', keyState(db, personId, 'anthropic')),
    ...namedKeyState('userOpenaiByok', keyState(db, personId, 'openai')),
    orgAnthropicKeyConfigured: shared('anthropic'),
    orgOpenaiKeyConfigured: shared('openai'),
    // The server has no keys of its own to lend.
    serverAnthropicKeyConfigured: false,
    serverOpenaiKeyConfigured: false,
    serverKeyConfigured: shared('cursor'),
    ...signInModes(db, personId),
    // "The cloud" is this server.
    blaxelConfigured: hostsAgents(ctx),
    byokAvailable: true,
  };
}
