import { useState } from 'react';
import type { SwarmPlace } from '../../../../common/api/swarms';
import { repoLabel } from '../../../../common/github-repo';
import type { Swarm } from '../../../../common/swarms';
import { Checkbox } from '../../../kit/checkbox';
import { cn } from '../../../lib/cn';
import { RunPlaceForm } from '../../../widgets/machines/run-place-form';
import { CARD } from '../model/swarm-marks';

interface Props {
  swarm: Swarm;
  onMove: (place: SwarmPlace) => Promise<void>;
  onClose: () => void;
}

/** Takes the swarm, with all that it has found, to another machine or agent. */
export function PlacePanel({ swarm, onMove, onClose }: Props) {
  const { backend = 'cursor', modelId = 'auto', machineId = null, repoUrl } = swarm;
  const [dropsRepository, setDropsRepository] = useState(false);
  return (
    <section aria-label="Where it runs" className={cn(CARD, 'flex animate-rise flex-col gap-3 p-4')}>
      <p className="text-ui text-secondary">
        All that the swarm has found stays. From here on its agents run as you: with your rights, and with your keys or
        the workspace’s. What is under way begins again.
      </p>
      <RunPlaceForm
        orgId={swarm.orgId}
        initial={{ backend, modelId, machineId }}
        agentLabel="Agent of all its workers"
        targetLabel="Run workers on"
        canSaveUnchanged
        action="Run here"
        onCancel={onClose}
        onSave={async (place) => {
          await onMove({ ...place, dropsRepository });
          onClose();
        }}
      >
        {repoUrl && (
          // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is inside
          <label className="flex items-center gap-2 text-ui text-secondary">
            <Checkbox checked={dropsRepository} onChange={setDropsRepository} />
            Go on without {repoLabel(repoUrl)}, and end with the report
          </label>
        )}
      </RunPlaceForm>
    </section>
  );
}
