import { Bell, Hash, Trash2, Zap } from 'lucide-react';
import { useMemo } from 'react';
import type { AutomationAction, NotifyAction, RunTargetRoom, SpacePostAction } from '../../../../common/automations';
import { Button } from '../../../kit/button';
import { Disclosure } from '../../../kit/disclosure';
import { IconButton } from '../../../kit/icon-button';
import { StatusLine } from '../../../kit/settings/status-line';
import type { Resource } from '../../../lib/resource';
import { PlainBlock } from '../plain-block';
import { isJsonSchema, templatePathsFor, templatePreviewFor } from './event-templates';
import { NotifyFields } from './notify-fields';
import { SpacePostFields } from './space-post-fields';
import { useActionList } from './use-action-list';

const newNotifyAction = (): NotifyAction => ({
  type: 'notify',
  recipients: 'owner',
  memberIds: [],
  channels: ['in_app'],
  title: '',
  body: '',
  href: '',
});

export const ACTION_TEXTS = {
  title: true,
  body: true,
  href: true,
  message: true,
  memberIds: false,
  roomId: false,
  spaceId: false,
};

const newSpacePost = (roomId = ''): SpacePostAction => ({ type: 'space_post', roomId, message: '' });

export function ActionIcon({ action, size = 14 }: { action: AutomationAction; size?: number }) {
  const Icon = action.type === 'notify' ? Bell : Hash;
  return <Icon size={size} className="shrink-0 text-muted" />;
}

interface Props {
  actions: AutomationAction[];
  onChange: (actions: AutomationAction[]) => void;
  orgId?: string;
  /** Where a post can go. */
  rooms: Resource<RunTargetRoom[]>;
  /** A payload of the triggering event, or its schema. */
  samplePayload?: unknown;
  /** What the automation is for, to word a suggestion by. */
  intent?: string;
}

/** Who hears of a run, and in which words. */
export function AutomationActionsFields({ actions, onChange, orgId, rooms, samplePayload, intent }: Props) {
  const paths = useMemo(() => templatePathsFor(samplePayload), [samplePayload]);
  const list = useActionList(actions, onChange);
  return (
    <div className="flex flex-col gap-3">
      {paths.length > 0 && <SamplePreview sample={samplePayload} />}
      {actions.map((action, index) => {
        const title = action.type === 'notify' ? 'Notify people' : 'Post in the room Space';
        const fields = { paths, onChange: (next: AutomationAction) => list.replace(index, next) };
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: actions have no id
          <section key={index} aria-label={title} className="rounded-lg border border-line bg-surface">
            <div className="flex h-11 items-center gap-2 border-b border-line pr-2 pl-3.5">
              <ActionIcon action={action} />
              <h3 className="flex-1 truncate text-ui font-medium text-ink">{title}</h3>
              {/* A disabled button shows no tooltip of its own. */}
              <span
                className="flex"
                title={samplePayload ? 'Generate a template with AI' : 'Pick an event trigger first'}
              >
                <Button
                  size="sm"
                  variant="ghost"
                  icon={Zap}
                  disabled={!samplePayload}
                  busy={list.isSuggesting(index)}
                  onClick={() => list.suggest(index, samplePayload, intent)}
                >
                  Generate with AI
                </Button>
              </span>
              <IconButton
                size="sm"
                icon={Trash2}
                label="Remove action"
                tooltip="Remove"
                danger
                onClick={() => list.remove(index)}
              />
            </div>
            <div className="flex flex-col gap-3 p-3.5">
              {action.type === 'notify' ? (
                <NotifyFields action={action} orgId={orgId} {...fields} />
              ) : (
                <SpacePostFields action={action} rooms={rooms} {...fields} />
              )}
            </div>
          </section>
        );
      })}
      <StatusLine error={list.error} />
      <div className="flex flex-wrap gap-2">
        <Button icon={Bell} onClick={() => list.add(newNotifyAction())}>
          Notify people
        </Button>
        <Button icon={Hash} onClick={() => list.add(newSpacePost(rooms.data?.[0]?.id))}>
          Post in Space as Ardix
        </Button>
      </div>
    </div>
  );
}

function SamplePreview({ sample }: { sample: unknown }) {
  const json = useMemo(() => JSON.stringify(templatePreviewFor(sample), null, 2), [sample]);
  const label = (
    <>
      Sample payload{isJsonSchema(sample) && ' (from the trigger schema)'}
      <span className="font-normal text-muted">
        {' — type '}
        <code className="font-mono text-sm">{'{{event.'}</code> for suggestions
      </span>
    </>
  );
  return (
    <Disclosure label={label}>
      <PlainBlock>{json}</PlainBlock>
    </Disclosure>
  );
}
