import { KeyRound } from 'lucide-react';
import type { MachineSetupToken } from '../../../common/workspaces';
import { revokeMachineToken } from '../../api/machines';
import { Button } from '../../kit/button';
import { StatusLine } from '../../kit/settings/status-line';
import { useConfirm } from '../../kit/use-confirm';
import { useActions } from '../../lib/use-action';
import { expiresIn } from '../../widgets/machines/machine-ui';
import { TeamBadge } from './team-marks';

interface Props {
  tokens: MachineSetupToken[];
  onRevoked: (tokenId: string) => void;
}

export function SetupTokensList({ tokens, onRevoked }: Props) {
  const { ask } = useConfirm();
  const { run, pending, error } = useActions();

  async function revoke({ id, name }: MachineSetupToken) {
    const title = `Revoke the setup token${name && ` for ${name}`}?`;
    if (!(await ask({ title, text: "Machines can't connect with it anymore.", action: 'Revoke', danger: true })))
      return;
    await run(
      id,
      "Couldn't revoke",
      () => revokeMachineToken(id),
      () => onRevoked(id),
    );
  }

  if (tokens.length === 0) return null;
  return (
    <div className="flex flex-col gap-2">
      <ul className="divide-y divide-line rounded-lg border border-line bg-surface">
        {tokens.map((token) => (
          <li key={token.id} className="flex h-14 items-center gap-3 px-4">
            <KeyRound size={16} className="shrink-0 text-warning" />
            <div className="min-w-0 flex-1">
              <p className="flex items-center gap-2">
                <span className="truncate font-medium">{token.name || 'Unnamed machine'}</span>
                {token.kind === 'team' && <TeamBadge />}
              </p>
              <p className="flex items-center gap-1.5 text-sm text-muted tabular-nums">
                <span className="size-1.5 shrink-0 animate-live rounded-full bg-warning" />
                Waiting to connect · {expiresIn(token.expiresAt)} · {token.uses}/{token.maxUses} used
              </p>
            </div>
            <Button size="sm" variant="danger" busy={pending.includes(token.id)} onClick={() => revoke(token)}>
              Revoke
            </Button>
          </li>
        ))}
      </ul>
      <StatusLine error={error} />
    </div>
  );
}
