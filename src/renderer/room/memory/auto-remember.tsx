/*
 * Shows whether a room saves memories from its runs, and lets those who may edit switch it. The
 * caller owns the `policy` resource: a choice is sent to the server, and the answer is written
 * back through `update`, so the control follows what was stored and not the click. The team's
 * policy outranks the room's, both in the text and in what can be chosen.
 */
import type { AutoMemory, RoomAutoMemoryPolicy } from '../../../common/memory';
import { setRoomAutoMemory } from '../../api/memories';
import { Panel } from '../../kit/panel';
import { Segmented } from '../../kit/segmented';
import { StatusLine } from '../../kit/settings/status-line';
import type { Resource } from '../../lib/resource';
import { useAction } from '../../lib/use-action';
import { AUTO_MEMORY_OPTIONS } from '../../widgets/memory/memory-labels';

interface Props {
  orgId: string;
  roomId: string;
  policy: Resource<RoomAutoMemoryPolicy>;
  canEdit: boolean;
}

/**
 * The team's policy is tested first: with `policy` "auto" and `orgPolicy` "off" the text must say
 * that the team turned it off.
 */
function describe({ policy, orgPolicy }: RoomAutoMemoryPolicy): string {
  if (orgPolicy === 'off') return 'Turned off for this team in Knowledge settings.';
  if (policy === 'off') return 'Nothing from this room is saved automatically.';
  return 'Finished runs are saved to room and repo memory automatically.';
}

/** Whether the room's finished runs are learned from. */
export function AutoRemember({ orgId, roomId, policy: { data, update }, canEdit }: Props) {
  const { run, error, setError } = useAction(roomId, 'Failed');
  if (!data) return null;
  const choose = (choice: AutoMemory) => {
    // Only "auto" is refused here, without a request. "off" still goes through, whatever the
    // team's policy is.
    if (choice === 'auto' && data.orgPolicy === 'off') {
      return setError('Auto-remember is off for this team. Ask an admin to turn it on in Knowledge settings.');
    }
    // The answer's `policy` alone is merged, so `orgPolicy` stays as loaded. If nothing is held,
    // nothing is made up.
    void run(
      () => setRoomAutoMemory(orgId, roomId, choice),
      ({ policy }) => update((held) => held && { ...held, policy }),
    );
  };
  return (
    <Panel className="px-3 py-2.5">
      <div className="flex items-center justify-between gap-3">
        <div className="min-w-0">
          <p className="font-medium text-ink">Auto-remember</p>
          <p className="text-sm text-muted">{describe(data)}</p>
        </div>
        <Segmented
          label="Auto-remember"
          value={data.policy}
          options={AUTO_MEMORY_OPTIONS}
          disabled={!canEdit}
          onChange={choose}
        />
      </div>
      <StatusLine error={error} className="mt-1.5" />
    </Panel>
  );
}
