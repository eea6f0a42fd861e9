import { CirclePause } from 'lucide-react';
import type { Machine } from '../../../common/workspaces';
import { desktop } from '../../api/platform';
import { Banner } from '../../kit/banner';
import { Button } from '../../kit/button';
import { useAction } from '../../lib/use-action';
import { useWorkerStatus, WORKER_OFF } from '../../state/worker-status';

/** Stands wherever this computer's agents are missed while they are paused; beside a list only if that holds it. */
export function PausedNotice({ among }: { among?: readonly Machine[] | null }) {
  const { state, workerId } = useWorkerStatus(WORKER_OFF);
  const { run, pending, error } = useAction(null, 'Failed to resume local agents');
  if (state !== 'off' || !workerId) return null;
  if (among !== undefined && !among?.some(({ id }) => id === workerId)) return null;
  const resume = () => run(async () => void (await desktop.settings.update({ localAgentsEnabled: true })));
  return (
    <Banner
      tone="warning"
      icon={CirclePause}
      action={
        <Button size="sm" busy={pending} onClick={() => void resume()}>
          Resume
        </Button>
      }
    >
      {error || 'Local agents are paused on this computer.'}
    </Banner>
  );
}
