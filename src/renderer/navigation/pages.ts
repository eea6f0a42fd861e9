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

export interface Page {
  /** Segments between "/"; one that starts with ":" is captured under the name that follows. */
  pattern: string;
  label: string;
  icon: LucideIcon;
  /** Where the path leads in place of a screen of its own. */
  redirect?: string;
}

/** The first row that fits wins, so "new" stands before ":id". */
const TABLE = [
  { pattern: '/dashboard', label: 'Teams', icon: Layers },
  { pattern: '/create', label: 'New session', icon: Layers },
  { pattern: '/room/:id/agents/new', label: 'Add agent', icon: MessagesSquare },
  { pattern: '/room/:id', label: 'Session', icon: MessagesSquare },
  { pattern: '/issues', label: 'Issues', icon: CircleDot },
  { pattern: '/issues/new', label: 'New issue', icon: CircleDot },
  { pattern: '/issues/:id/pr', label: 'Pull request', icon: GitPullRequest },
  { pattern: '/issues/:id', label: 'Issue', icon: CircleDot },
  { pattern: '/swarms', label: 'Swarms', icon: Network },
  { pattern: '/swarms/:id', label: 'Swarm', icon: Network },
  { pattern: '/automations', label: 'Automations', icon: Zap },
  { pattern: '/automations/new', label: 'New automation', icon: Zap },
  { pattern: '/automations/:id', label: 'Automation', icon: Zap },
  { pattern: '/pulse', label: 'Pulse', icon: Activity },
  { pattern: '/wall', label: 'Wall', icon: LayoutGrid },
  { pattern: '/board', redirect: '/wall', label: 'Wall', icon: LayoutGrid },
  { pattern: '/ask', label: 'Ardix', icon: MessagesSquare },
  { pattern: '/knowledge', label: 'Knowledge', icon: Brain },
  { pattern: '/skills', label: 'Skills', icon: BookOpen },
  { pattern: '/skills/new', label: 'New skill', icon: BookOpen },
  { pattern: '/skills/:id', label: 'Skill', icon: BookOpen },
  { pattern: '/artifacts/new', label: 'New doc', icon: FileText },
  { pattern: '/artifacts', label: 'Artifacts', icon: FolderOpen },
  { pattern: '/integrations', label: 'Integrations', icon: Plug },
  { pattern: '/settings', label: 'Settings', icon: Settings },
  { pattern: '/org/:id/settings', label: 'Settings', icon: Settings },
  { pattern: '/invite/:code', label: 'Invite', icon: MessagesSquare },
  { pattern: '/org-invite/:code', label: 'Team invite', icon: User },
  { pattern: '/machines', label: 'Machines', icon: Monitor },
  { pattern: '/local-agents', redirect: '/machines', label: 'Machines', icon: Monitor },
  { pattern: '/notifications', label: 'Notifications', icon: Bell },
  { pattern: '/docs/:id', label: 'Doc', icon: FileText },
  { pattern: '/profile', label: 'Profile', icon: User },
  { pattern: '/preferences', label: 'Preferences', icon: SlidersHorizontal },
  { pattern: '/cli-pair', redirect: '/machines', label: 'Machines', icon: Monitor },
  { pattern: '/', redirect: '/dashboard', label: 'Teams', icon: Layers },
  { pattern: '/login', redirect: '/dashboard', label: 'Teams', icon: Layers },
  { pattern: '/signup', redirect: '/dashboard', label: 'Teams', icon: Layers },
  { pattern: '/onboarding', redirect: '/dashboard', label: 'Teams', icon: Layers },
] as const satisfies readonly Page[];

export const PAGES: readonly Page[] = TABLE;

/** The patterns that show a screen. */
export type ScreenPattern = Exclude<(typeof TABLE)[number], { redirect: string }>['pattern'];

/** For every path that no row knows. */
export const NOT_FOUND_PAGE = { pattern: '*', label: 'Not found', icon: FileQuestionMark } satisfies Page;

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

export const findPage = (pathname: string): Page | undefined =>
  PAGES.find(({ pattern }) => matchPattern(pattern, pathname));
