/*
 * Two groups of radio cards, for who may run agents on a machine and whose API keys those use. No
 * state is held here: the values come in as props, and a change goes out as a patch holding just
 * the changed field, which the owner has to merge and pass back.
 */
import { Building2, KeyRound, type LucideIcon, Server, ShieldCheck, Users } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Machine } from '../../../common/workspaces';
import { Badge } from '../../kit/badge';
import { type RadioCard, RadioCards } from '../../kit/radio-cards';
import { FieldGroup } from './field-group';
import { MemberPicker } from './member-picker';

type MachineAccess = Pick<Machine, 'visibility' | 'memberIds' | 'keyPolicy'>;

/**
 * Builds one option for RadioCards, with icon, title and badge merged into its label. V keeps the
 * literal type: 'admins' stays 'admins' instead of widening to string, so a misspelt value fails
 * to compile in the typed lists below.
 */
const choice = <V extends string>(
  value: V,
  Icon: LucideIcon,
  title: string,
  description: string,
  badge?: ReactNode,
) => ({
  value,
  description,
  label: (
    <>
      <Icon size={14} className="shrink-0 text-muted" />
      {title}
      {badge}
    </>
  ),
});

const VISIBILITIES: RadioCard<Machine['visibility']>[] = [
  choice('everyone', Building2, 'Everyone in the workspace', 'Any member can pick it under “Where to run”.'),
  choice('admins', ShieldCheck, 'Admins only', 'Owners and admins. Hidden from everyone else.'),
  choice('selected', Users, 'Selected people', 'Admins plus the people you choose.'),
];

const KEY_POLICIES: RadioCard<Machine['keyPolicy']>[] = [
  choice(
    'team_keys',
    KeyRound,
    'Team keys',
    "Each run gets the workspace's keys — never stored on the machine. Plan sign-ins aren't used.",
    <Badge tone="success">Recommended</Badge>,
  ),
  choice(
    'machine',
    Server,
    "The machine's own keys",
    'Agents use environment variables or CLI logins set up on the machine.',
  ),
];

interface Props extends MachineAccess {
  orgId: string;
  onChange: (patch: Partial<MachineAccess>) => void;
}

/**
 * The member picker is mounted under 'selected' alone. A switch to 'everyone' sends { visibility:
 * 'everyone' } and leaves memberIds out, so nothing here clears the people already picked.
 */
export function MachineAccessFields({ orgId, visibility, memberIds, keyPolicy, onChange }: Props) {
  return (
    <>
      <FieldGroup title="Who can run agents on it">
        <RadioCards
          label="Who can run agents on it"
          value={visibility}
          options={VISIBILITIES}
          onChange={(value) => onChange({ visibility: value })}
          className="grid-cols-1 gap-1.5"
        />
        {visibility === 'selected' && (
          <MemberPicker orgId={orgId} selected={memberIds} onChange={(ids) => onChange({ memberIds: ids })} />
        )}
      </FieldGroup>
      <FieldGroup title="API keys for agents">
        <RadioCards
          label="API keys for agents"
          value={keyPolicy}
          options={KEY_POLICIES}
          onChange={(value) => onChange({ keyPolicy: value })}
          className="grid-cols-1 gap-1.5"
        />
      </FieldGroup>
    </>
  );
}
