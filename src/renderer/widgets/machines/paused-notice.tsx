import { CirclePause } from 'lucide-react';
import type { ReactNode } from 'react';
import { desktop } from '../../api/platform';
import { Banner } from '../../kit/banner';
import { Button } from '../../kit/button';
import { useAction } from '../../lib/use-action';
import { useWorkerStatus, WORKER_OFF } from '../../state/worker-status';

interface Props {
  /** Beside a list it stands only if that holds this computer. */
  among?: readonly { id: string }[] | null;
  /** Other ways on than to resume. */
  children?: ReactNode;
}

/** Stands wherever this computer's agents are missed while they are paused. */
export function PausedNotice({ among, children }: Props) {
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
        <>
          {children}
          <Button size="sm" busy={pending} onClick={() => void resume()}>
            Resume
          </Button>
        </>
      }
    >
      {error || 'Local agents are paused on this computer.'}
    </Banner>
  );
}
