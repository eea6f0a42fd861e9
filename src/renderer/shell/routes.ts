import {
  Activity,
  Bell,
  BookOpen,
  Brain,
  CircleDot,
  FileQuestionMark,
  FileText,
  FolderOpen,
  GitPullRequest,
  Layers,
  LayoutGrid,
  type LucideIcon,
  MessagesSquare,
  Monitor,
  Network,
  Plug,
  Settings,
  SlidersHorizontal,
  User,
  Zap,
} from 'lucide-react';
import type { ComponentType } from 'react';
import { dynamic } from '../kit/dynamic';

interface RouteLook {
  /** Segments between "/"; one that starts with ":" is captured under the name that follows. */
  pattern: string;
  label: string;
  icon: LucideIcon;
}
export type Route =
  | (RouteLook & { component: ComponentType; redirect?: undefined })
  | (RouteLook & { redirect: string; component?: undefined });

/** The screen that people come for; the window loads it ahead once it has nothing else to do. */
export const loadRoomScreen = () => import('../screens/room/room-page');

/** What each path shows. The first row that fits wins, so "new" stands before ":id". */
export const ROUTES: readonly Route[] = [
  {
    pattern: '/dashboard',
    label: 'Teams',
    icon: Layers,
    component: dynamic(async () => (await import('../screens/dashboard/sessions-dashboard')).SessionsDashboard),
  },
  {
    pattern: '/create',
    label: 'New session',
    icon: Layers,
    component: dynamic(
      async () => (await import('../screens/dashboard/create-session-redirect-page')).CreateSessionRedirectPage,
    ),
  },
  {
    pattern: '/room/:id/agents/new',
    label: 'Add agent',
    icon: MessagesSquare,
    component: dynamic(async () => (await import('../screens/room/add-agent-screen')).AddAgentScreen),
  },
  {
    pattern: '/room/:id',
    label: 'Session',
    icon: MessagesSquare,
    component: dynamic(async () => (await loadRoomScreen()).RoomPage),
  },
  {
    pattern: '/issues',
    label: 'Issues',
    icon: CircleDot,
    component: dynamic(async () => (await import('../screens/issues/issues-page')).IssuesPage),
  },
  {
    pattern: '/issues/new',
    label: 'New issue',
    icon: CircleDot,
    component: dynamic(async () => (await import('../screens/issues/new-issue-redirect-page')).NewIssueRedirectPage),
  },
  {
    pattern: '/issues/:id/pr',
    label: 'Pull request',
    icon: GitPullRequest,
    component: dynamic(async () => (await import('../screens/issues/issue-pr-screen')).IssuePrScreen),
  },
  {
    pattern: '/issues/:id',
    label: 'Issue',
    icon: CircleDot,
    component: dynamic(async () => (await import('../screens/issues/issue-detail-page')).IssueDetailPage),
  },
  {
    pattern: '/swarms',
    label: 'Swarms',
    icon: Network,
    component: dynamic(async () => (await import('../screens/swarms/swarms-page')).SwarmsPage),
  },
  {
    pattern: '/swarms/:id',
    label: 'Swarm',
    icon: Network,
    component: dynamic(async () => (await import('../screens/swarms/swarm-detail-page')).SwarmDetailPage),
  },
  {
    pattern: '/automations',
    label: 'Automations',
    icon: Zap,
    component: dynamic(async () => (await import('../screens/automations/automations-screen')).AutomationsScreen),
  },
  {
    pattern: '/automations/new',
    label: 'New automation',
    icon: Zap,
    component: dynamic(
      async () => (await import('../screens/automations/automation-create-screen')).AutomationCreateScreen,
    ),
  },
  {
    pattern: '/automations/:id',
    label: 'Automation',
    icon: Zap,
    component: dynamic(
      async () => (await import('../screens/automations/automation-detail-screen')).AutomationDetailScreen,
    ),
  },
  {
    pattern: '/pulse',
    label: 'Pulse',
    icon: Activity,
    component: dynamic(async () => (await import('../screens/dashboard/pulse-page')).PulsePage),
  },
  {
    pattern: '/wall',
    label: 'Wall',
    icon: LayoutGrid,
    component: dynamic(async () => (await import('../screens/dashboard/board-page')).BoardPage),
  },
  { pattern: '/board', redirect: '/wall', label: 'Wall', icon: LayoutGrid },
  {
    pattern: '/ask',
    label: 'Ardix',
    icon: MessagesSquare,
    component: dynamic(async () => (await import('../screens/memory/ask-nuvra-screen')).AskNuvraScreen),
  },
  {
    pattern: '/knowledge',
    label: 'Knowledge',
    icon: Brain,
    component: dynamic(async () => (await import('../screens/memory/knowledge-screen')).KnowledgeScreen),
  },
  {
    pattern: '/skills',
    label: 'Skills',
    icon: BookOpen,
    component: dynamic(async () => (await import('../screens/skills/skills-screen')).SkillsScreen),
  },
  {
    pattern: '/skills/new',
    label: 'New skill',
    icon: BookOpen,
    component: dynamic(async () => (await import('../screens/skills/skill-create-screen')).SkillCreateScreen),
  },
  {
    pattern: '/skills/:id',
    label: 'Skill',
    icon: BookOpen,
    component: dynamic(async () => (await import('../screens/skills/skill-detail-screen')).SkillDetailScreen),
  },
  {
    pattern: '/artifacts/new',
    label: 'New doc',
    icon: FileText,
    component: dynamic(async () => (await import('../screens/artifacts/doc-create-screen')).DocCreateScreen),
  },
  {
    pattern: '/artifacts',
    label: 'Artifacts',
    icon: FolderOpen,
    component: dynamic(async () => (await import('../screens/artifacts/artifacts-screen')).ArtifactsScreen),
  },
  {
    pattern: '/integrations',
    label: 'Integrations',
    icon: Plug,
    component: dynamic(async () => (await import('../screens/integrations/integrations-screen')).IntegrationsScreen),
  },
  {
    pattern: '/settings',
    label: 'Settings',
    icon: Settings,
    component: dynamic(async () => (await import('../screens/settings/settings-page')).SettingsPage),
  },
  {
    pattern: '/org/:id/settings',
    label: 'Settings',
    icon: Settings,
    component: dynamic(
      async () => (await import('../screens/settings/org-settings-redirect-page')).OrgSettingsRedirectPage,
    ),
  },
  {
    pattern: '/invite/:code',
    label: 'Invite',
    icon: MessagesSquare,
    component: dynamic(async () => (await import('../screens/account/invite-page')).InvitePage),
  },
  {
    pattern: '/org-invite/:code',
    label: 'Team invite',
    icon: User,
    component: dynamic(async () => (await import('../screens/account/org-invite-page')).OrgInvitePage),
  },
  {
    pattern: '/machines',
    label: 'Machines',
    icon: Monitor,
    component: dynamic(async () => (await import('../screens/machines/machines-screen')).MachinesScreen),
  },
  { pattern: '/local-agents', redirect: '/machines', label: 'Machines', icon: Monitor },
  {
    pattern: '/notifications',
    label: 'Notifications',
    icon: Bell,
    component: dynamic(async () => (await import('../screens/notifications/notifications-screen')).NotificationsScreen),
  },
  {
    pattern: '/docs/:id',
    label: 'Doc',
    icon: FileText,
    component: dynamic(async () => (await import('../screens/artifacts/doc-screen')).DocScreen),
  },
  {
    pattern: '/profile',
    label: 'Profile',
    icon: User,
    component: dynamic(async () => (await import('../screens/account/profile-screen')).ProfileScreen),
  },
  {
    pattern: '/preferences',
    label: 'Preferences',
    icon: SlidersHorizontal,
    component: dynamic(async () => (await import('../screens/account/preferences-screen')).PreferencesScreen),
  },
  { pattern: '/cli-pair', redirect: '/machines', label: 'Machines', icon: Monitor },
  { pattern: '/', redirect: '/dashboard', label: 'Teams', icon: Layers },
  { pattern: '/login', redirect: '/dashboard', label: 'Teams', icon: Layers },
  { pattern: '/signup', redirect: '/dashboard', label: 'Teams', icon: Layers },
  { pattern: '/onboarding', redirect: '/dashboard', label: 'Teams', icon: Layers },
];

/** For every path that no row knows. */
export const NOT_FOUND: Route = {
  pattern: '*',
  label: 'Not found',
  icon: FileQuestionMark,
  component: dynamic(async () => (await import('../screens/not-found/not-found-screen')).NotFoundScreen),
};

const segments = (path: string) => path.split('/').filter(Boolean);

/** A segment that isn't valid percent-encoding stands for itself. */
function decode(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

export function matchPattern(pattern: string, pathname: string): Record<string, string> | null {
  const wanted = segments(pattern);
  const given = segments(pathname);
  if (wanted.length !== given.length) return null;
  const params: Record<string, string> = {};
  for (const [i, segment] of wanted.entries()) {
    if (segment.startsWith(':')) params[segment.slice(1)] = decode(given[i]!);
    else if (segment !== given[i]) return null;
  }
  return params;
}

export function matchRoute(pathname: string): { route: Route; params: Record<string, string> } {
  for (const route of ROUTES) {
    const params = matchPattern(route.pattern, pathname);
    if (params) return { route, params };
  }
  return { route: NOT_FOUND, params: {} };
}
