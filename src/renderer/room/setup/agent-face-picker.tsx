import { Shuffle } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import {
  AGENT_FACE_DETAILS,
  AGENT_FACE_SENSORS,
  COLORS,
  type FaceColor,
  type FaceFrame,
  type FaceSensor,
  FRAMES,
} from '../../../common/agent-face';
import type { AgentFaceConfig } from '../../../common/rooms';
import { Button } from '../../kit/button';
import { Dialog } from '../../kit/dialog';
import { Tabs } from '../../kit/tabs';
import { cn } from '../../lib/cn';
import { AgentFace } from '../../widgets/faces/agent-face';
import { normalizeAgentFace, randomAgentFace } from '../../widgets/faces/agent-face-config';
import {
  AGENT_FACE_COLOR_NAMES,
  AGENT_FACE_COLORS,
  AGENT_FACE_DETAIL_NAMES,
  AGENT_FACE_FRAME_NAMES,
  AGENT_FACE_PRESETS,
  AGENT_FACE_SENSOR_NAMES,
} from '../../widgets/faces/face-tables';

interface Props {
  value: AgentFaceConfig | null | undefined;
  /** The agent's name as typed. */
  name: string;
  onChange: (face: AgentFaceConfig) => void;
  onClose: () => void;
}

const TABS = [
  { id: 'presets', label: 'Presets' },
  { id: 'customize', label: 'Customize' },
] as const;

interface Shape {
  label: string;
  values: readonly string[];
  names: Record<string, string>;
}

const SHAPES: (Shape & { field: 'frame' | 'sen' | 'det' })[] = [
  { field: 'frame', label: 'Frame', values: FRAMES, names: AGENT_FACE_FRAME_NAMES },
  { field: 'sen', label: 'Sensor', values: AGENT_FACE_SENSORS, names: AGENT_FACE_SENSOR_NAMES },
  { field: 'det', label: 'Detail', values: AGENT_FACE_DETAILS, names: AGENT_FACE_DETAIL_NAMES },
];

const cellClass = (isSelected: boolean) =>
  cn(
    'flex min-w-0 flex-col items-center rounded-md border p-2 transition-colors duration-(--time-hover)',
    isSelected ? 'border-accent bg-accent-soft' : 'border-line bg-page hover:border-line-strong',
  );

const isSame = (a: AgentFaceConfig, b: AgentFaceConfig) =>
  a.frame === b.frame && a.sen === b.sen && a.det === b.det && a.color === b.color;

/** Chooses a ready-made face or puts one together. The caller's face changes with "Use face" alone. */
export function AgentFacePicker({ value, name, onChange, onClose }: Props) {
  const [face, setFace] = useState(() => normalizeAgentFace(value, name || 'Agent'));
  const [tab, setTab] = useState<(typeof TABS)[number]['id']>('presets');
  const parts = [
    AGENT_FACE_FRAME_NAMES[face.frame as FaceFrame],
    AGENT_FACE_SENSOR_NAMES[face.sen as FaceSensor],
    AGENT_FACE_COLOR_NAMES[face.color as FaceColor],
  ];
  return (
    <Dialog
      open
      onClose={onClose}
      label="Choose agent face"
      className="w-[min(520px,calc(100vw-32px))]"
      title={
        <span className="flex items-center gap-3">
          <AgentFace face={face} size={56} background track />
          <span className="min-w-0">
            <span className="block truncate">{name.trim() || 'New agent'}</span>
            <span className="block text-sm font-normal tracking-normal text-muted">{parts.join(' · ')}</span>
          </span>
        </span>
      }
      footer={
        <>
          <Button icon={Shuffle} className="mr-auto" onClick={() => setFace(randomAgentFace())}>
            Shuffle
          </Button>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            variant="primary"
            onClick={() => {
              onChange(face);
              onClose();
            }}
          >
            Use face
          </Button>
        </>
      }
    >
      <Tabs tabs={TABS} active={tab} onChange={setTab} label="Faces" />
      {tab === 'presets' ? (
        <div className="mt-3 grid grid-cols-4 gap-2">
          {AGENT_FACE_PRESETS.map((preset) => {
            const isSelected = isSame(preset.face, face);
            return (
              <button
                key={preset.name}
                type="button"
                aria-pressed={isSelected}
                onClick={() => setFace({ ...preset.face })}
                className={cellClass(isSelected)}
              >
                <AgentFace face={preset.face} size={48} />
                <span className="mt-1 max-w-full truncate text-ui font-medium text-ink">{preset.name}</span>
                <span className="max-w-full truncate text-xs text-muted">{preset.role}</span>
              </button>
            );
          })}
        </div>
      ) : (
        <div className="mt-3 flex flex-col gap-4">
          <Part label="Color">
            <div className="flex flex-wrap gap-2">
              {COLORS.map((color) => {
                const [, top, bottom] = AGENT_FACE_COLORS[color];
                return (
                  <button
                    key={color}
                    type="button"
                    title={AGENT_FACE_COLOR_NAMES[color]}
                    aria-label={AGENT_FACE_COLOR_NAMES[color]}
                    aria-pressed={face.color === color}
                    onClick={() => setFace({ ...face, color })}
                    className="size-7 rounded-full ring-offset-2 ring-offset-raised aria-pressed:ring-2 aria-pressed:ring-accent"
                    style={{ background: `linear-gradient(${top}, ${bottom})` }}
                  />
                );
              })}
            </div>
          </Part>
          {SHAPES.map(({ field, ...shape }) => (
            <FaceOptions
              key={field}
              {...shape}
              selected={face[field]}
              onSelect={(value) => setFace({ ...face, [field]: value })}
              render={(value) => <AgentFace face={{ ...face, [field]: value }} />}
            />
          ))}
        </div>
      )}
    </Dialog>
  );
}

function Part({ label, children }: { label: string; children: ReactNode }) {
  return (
    <section aria-label={label}>
      <h3 className="mb-1.5 text-ui font-medium text-secondary">{label}</h3>
      {children}
    </section>
  );
}

interface OptionsProps extends Shape {
  selected: string;
  onSelect: (value: string) => void;
  /** The picture of one option. */
  render: (value: string) => ReactNode;
}

const FaceOptions = ({ label, values, names, selected, onSelect, render }: OptionsProps) => (
  <Part label={label}>
    <div className="grid grid-cols-4 gap-2 sm:grid-cols-6">
      {values.map((value) => (
        <button
          key={value}
          type="button"
          title={names[value]}
          aria-label={names[value]}
          aria-pressed={value === selected}
          onClick={() => onSelect(value)}
          className={cellClass(value === selected)}
        >
          {render(value)}
        </button>
      ))}
    </div>
  </Part>
);
