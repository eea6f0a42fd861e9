import { ChoiceField } from '../../../kit/choice';
import { LoadError } from '../../../kit/load-error';
import { RadioCards } from '../../../kit/radio-cards';
import { StatusLine } from '../../../kit/settings/status-line';
import { FreshAgentFields } from '../form/fresh-agent-fields';
import type { Runner } from './use-runner';

const RUNNERS = [
  { value: 'room', label: 'An agent in a room', description: 'Keeps its conversation; results post in the room' },
  { value: 'fresh', label: 'A fresh agent each run', description: 'Isolated; nothing carries over' },
] as const;

export function RunnerFields({ runner }: { runner: Runner }) {
  const { kind, pick, options, optionsError, machines, fresh } = runner;
  return (
    <>
      <RadioCards label="Who does the work" value={kind} options={RUNNERS} onChange={(next) => pick({ kind: next })} />
      {kind === 'room' ? (
        <SeatFields runner={runner} />
      ) : (
        <>
          <p className="text-ui text-muted">
            Each run starts in an empty folder. For work on code, choose an agent in a room, which has its repository.
          </p>
          <StatusLine error={optionsError} />
          <FreshAgentFields options={options} machines={machines} value={fresh} onChange={pick} />
        </>
      )}
    </>
  );
}

const GONE = 'Gone. Choose another one.';

function SeatFields({ runner: { rooms, room, seat, pick } }: { runner: Runner }) {
  if (rooms.error) return <LoadError message={rooms.error} onRetry={rooms.reload} />;
  if (rooms.data?.length === 0) {
    return (
      <p className="text-ui text-muted">
        No rooms with agents you can plove here. Start a session first, or use a fresh agent.
      </p>
    );
  }
  return (
    <div className="grid grid-cols-2 gap-3">
      <ChoiceField
        label="Room"
        value={room?.id ?? ''}
        empty={rooms.data ? GONE : 'Loading…'}
        options={(rooms.data ?? []).map(({ id, name }) => [id, name])}
        onChange={(roomId) => pick({ roomId, roomAgentId: undefined })}
      />
      <ChoiceField
        label="Agent"
        value={seat?.id ?? ''}
        empty={room && (room.agents.length > 0 ? GONE : 'No agents in this room')}
        options={(room?.agents ?? []).map(({ id, label }) => [id, label])}
        onChange={(roomAgentId) => pick({ roomId: room?.id, roomAgentId })}
      />
    </div>
  );
}
