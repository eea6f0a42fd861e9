/*
 * Defines the settings tabs and which of them a workspace has. The three lists are the single
 * source for the SettingsTab type, the navigation's groups and the lookups, so their order is also
 * the order on screen.
 */
import {
  Building2,
  Cloud,
  Gauge,
  GitBranch,
  KeyRound,
  type LucideIcon,
  Smartphone,
  User,
  Users,
  Workflow,
} from 'lucide-react';

/**
 * The generic parameter keeps the id as a literal type; with a plain string, SettingsTab would
 * widen to string and the checks on tab ids would be lost.
 */
const tab = <Id extends string>(id: Id, label: string, icon: LucideIcon, hint: string) => ({ id, label, icon, hint });

const TEAM = [
  tab('general', 'General', Building2, 'Workspace name, email domains, and ownership.'),
  tab('members', 'Members', Users, "Who's on the workspace, their roles, and invite links."),
];

const WORKSPACE = [
  tab('keys', 'API keys', KeyRound, 'Model keys and cloud agent sign-in for this workspace.'),
  tab('github', 'GitHub', GitBranch, 'Repositories agents can read and open pull requests on.'),
  tab('cloud', 'Cloud sandboxes', Cloud, 'Where cloud agents run.'),
  tab('usage', 'Plan & usage', Gauge, 'Spend and limits for this workspace.'),
  tab('automation', 'Issue pickup', Workflow, 'How agents pick up new issues automatically.'),
];

const YOU = [
  tab('profile', 'Profile', User, 'Your name and photo, shown to workspace members.'),
  tab('notifications', 'Phone approvals', Smartphone, 'Approve agent actions with a phone call.'),
];

const ALL = [...TEAM, ...WORKSPACE, ...YOU];

type TabMeta = (typeof ALL)[number];
export type SettingsTab = TabMeta['id'];

export const settingsGroups = (isTeam: boolean): { label: string; tabs: TabMeta[] }[] => [
  { label: 'Workspace', tabs: isTeam ? [...TEAM, ...WORKSPACE] : WORKSPACE },
  { label: 'You', tabs: YOU },
];

/**
 * An unknown id gets the API keys entry, which exists in both kinds of workspace.
 */
export const settingsTabMeta = (wanted: string): TabMeta => ALL.find(({ id }) => id === wanted) ?? WORKSPACE[0]!;

/** The tab that was asked for if this kind of workspace has it, else its first one. */
export function parseSettingsTab(value: string | null, isTeam: boolean): SettingsTab {
  const tabs = settingsGroups(isTeam).flatMap((group) => group.tabs);
  // The first tab is General for a team and API keys for a personal workspace, so null or
  // "members" in the latter gives "keys".
  return (tabs.find(({ id }) => id === value) ?? tabs[0]!).id;
}
