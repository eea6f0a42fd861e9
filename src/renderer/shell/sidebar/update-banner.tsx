import { Download, RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { UpdateReadyState } from '../../../common/desktop';
import { desktop } from '../../api/platform';
import { Tooltip } from '../../kit/tooltip';

const MODES = {
  install: { icon: RefreshCw, state: 'is ready', action: 'Restart', tooltip: 'Restart Nuvra to finish updating' },
  download: {
    icon: Download,
    state: 'is available',
    action: 'Download',
    tooltip: 'Download the new version and drag it into Applications',
  },
};

/** Offers a new version once there is one. */
export function UpdateBanner() {
  const [update, setUpdate] = useState<UpdateReadyState | null>(null);
  useEffect(() => {
    const stop = desktop.updates.onReady(setUpdate);
    // What was pushed meanwhile is newer than this answer.
    desktop.updates
      .ready()
      .then((answer) => setUpdate((pushed) => pushed ?? answer))
      .catch((error) => console.error('[update] state failed', error));
    return stop;
  }, []);

  if (!update) return null;
  const { icon: Icon, state, action, tooltip } = MODES[update.mode];
  return (
    <Tooltip label={tooltip} side="right">
      <button
        type="button"
        onClick={() => void desktop.updates.install()}
        className="flex min-h-8 w-full items-center gap-2 rounded-md border border-accent-line bg-accent-soft px-2 py-1.5 text-left text-sm text-accent-text transition-colors duration-(--time-hover) hover:border-accent"
      >
        <Icon size={14} className="shrink-0" />
        <span className="min-w-0 flex-1">
          Nuvra {update.version} {state}
        </span>
        <span className="font-medium">{action}</span>
      </button>
    </Tooltip>
  );
}
