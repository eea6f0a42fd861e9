/*
 * Edits a notify action: who receives it, through which channels, and the texts it carries.
 * Nothing is kept here; each edit hands a complete new action to `onChange`, and the fields show
 * what comes back in `action`. The three text fields share the same `paths` for their suggestions.
 * The list of people is mounted only while the recipients are `selected`, and it asks for the
 * organisation's members itself.
 */
import { Check } from 'lucide-react';
import type { NotifyAction } from '../../../../common/automations';
import { fetchOrgMembers } from '../../../api/orgs';
import { Button } from '../../../kit/button';
import { ChoiceField } from '../../../kit/choice';
import { LoadError } from '../../../kit/load-error';
import { useResource } from '../../../lib/resource';
import { CheckboxRow } from '../checkbox-row';
import type { TemplatePath } from './event-templates';
import { TemplateField } from './template-field';

/**
 * Pairs of stored value and label. `as const` keeps the values as literal types, which would
 * otherwise widen to string.
 */
const RECIPIENTS = [
  ['owner', 'Just me'],
  ['room_members', 'People in the room'],
  ['org_admins', 'Workspace admins'],
  ['everyone', 'Everyone in the workspace'],
  ['selected', 'Selected people'],
] as const;

const CHANNELS = [
  ['in_app', 'In-app'],
  ['slack', 'Slack'],
] as const;

const LEGEND = 'mb-1.5 text-ui font-medium text-secondary';

/**
 * Returns a new list in both cases and leaves the given one untouched: `['in_app']` with 'slack'
 * becomes `['in_app', 'slack']`, and toggling 'slack' again gives `['in_app']`. The comma in
 * `<T,>` is what makes a .tsx parser read a type parameter and not a tag.
 */
const toggled = <T,>(list: T[], item: T) =>
  list.includes(item) ? list.filter((each) => each !== item) : [...list, item];

interface Props {
  action: NotifyAction;
  orgId?: string;
  paths: TemplatePath[];
  onChange: (action: NotifyAction) => void;
}

export function NotifyFields({ action, orgId, paths, onChange }: Props) {
  // Builds the props that the three text fields have in common. The computed key writes the typed
  // text back to the same member that `value` was read from.
  const text = (name: 'title' | 'body' | 'href') => ({
    paths,
    value: action[name],
    onChange: (typed: string) => onChange({ ...action, [name]: typed }),
  });
  // Changing the recipients passes `memberIds` on unchanged, so a selection of people is still in
  // the action when `selected` is chosen again. On the channel buttons `aria-pressed` both
  // announces the state and switches on the accent classes, so the two can't drift apart.
  return (
    <>
      <div className="grid gap-3 @md:grid-cols-2">
        <ChoiceField
          label="Who"
          value={action.recipients}
          options={RECIPIENTS}
          onChange={(recipients) => onChange({ ...action, recipients })}
        />
        <fieldset className="flex gap-2">
          <legend className={LEGEND}>Channels</legend>
          {CHANNELS.map(([channel, label]) => (
            <Button
              key={channel}
              icon={action.channels.includes(channel) ? Check : undefined}
              aria-pressed={action.channels.includes(channel)}
              className="aria-pressed:border-accent-line aria-pressed:bg-accent-soft aria-pressed:text-accent-text"
              onClick={() => onChange({ ...action, channels: toggled(action.channels, channel) })}
            >
              {label}
            </Button>
          ))}
        </fieldset>
      </div>
      {action.recipients === 'selected' && (
        <fieldset className="min-w-0">
          <legend className={LEGEND}>People</legend>
          <People
            orgId={orgId}
            chosen={action.memberIds}
            onToggle={(id) => onChange({ ...action, memberIds: toggled(action.memberIds, id) })}
          />
        </fieldset>
      )}
      <TemplateField label="Title" placeholder="e.g. New issue: {{event.title}}" {...text('title')} />
      <TemplateField
        label="Message"
        rows={3}
        placeholder="What happened? Type {{event. for suggestions."
        {...text('body')}
      />
      <TemplateField label="Link (optional)" placeholder="Defaults to the automation run" {...text('href')} />
    </>
  );
}

function People({ orgId, chosen, onToggle }: { orgId?: string; chosen: string[]; onToggle: (id: string) => void }) {
  const members = useResource(orgId ?? null, fetchOrgMembers);
  // Has to come before the test for missing data, or a failed load without data would read as
  // still loading.
  if (members.error) return <LoadError message={members.error} onRetry={members.reload} />;
  // Catches missing data and an empty list alike; the text then tells them apart, since an empty
  // list is still truthy.
  if (!members.data?.length) {
    return <p className="text-sm text-muted">{members.data ? 'No workspace members to pick.' : 'Loading members…'}</p>;
  }
  // `||` makes an empty name fall back to the email as well, not just a missing one.
  return (
    <div className="relative max-h-44 overflow-y-auto rounded-md border border-line bg-page px-2.5 py-1">
      {members.data.map(({ userId, name, email, role }) => (
        <CheckboxRow key={userId} checked={chosen.includes(userId)} onChange={() => onToggle(userId)}>
          <span className="truncate">{name || email}</span>
          <span className="ml-auto text-xs text-muted">{role}</span>
        </CheckboxRow>
      ))}
    </div>
  );
}
