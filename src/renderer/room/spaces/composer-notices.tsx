import type { RoomAgent } from '../../../common/rooms';
import { Button } from '../../kit/button';
import { Checkbox } from '../../kit/checkbox';
import { AgentLogo } from './agent-marks';

interface HandoffProps {
  fromAgent?: RoomAgent;
  preview: string;
  onCancel: () => void;
}

export const HandoffBanner = ({ fromAgent, preview, onCancel }: HandoffProps) => (
  <div className="flex items-center gap-2.5 rounded-md border border-accent-line bg-accent-soft py-1.5 pr-1.5 pl-2.5">
    <AgentLogo agent={fromAgent} size={13} />
    <div className="min-w-0 flex-1 text-sm">
      <p className="truncate font-medium text-ink">Handing off {fromAgent?.label ?? 'agent'}’s reply</p>
      <p dir="auto" className="truncate text-muted">
        {preview}
      </p>
    </div>
    <Button size="sm" variant="ghost" aria-label="Cancel hand-off" onClick={onCancel}>
      Cancel
    </Button>
  </div>
);

export const SpaceCaptureNotice = ({
  offRecord,
  onToggle,
}: {
  offRecord: boolean;
  onToggle: (value: boolean) => void;
}) => (
  <div className="flex items-center gap-3 px-1.5 text-xs text-muted">
    <p className="min-w-0 flex-1">
      {offRecord
        ? 'Off the record — this post and its thread won’t be added to team memory.'
        : 'Space chat is summarized into team memory.'}
    </p>
    {/* biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is inside */}
    <label className="flex shrink-0 items-center gap-1.5">
      <Checkbox checked={offRecord} onChange={onToggle} />
      Off the record
    </label>
  </div>
);
