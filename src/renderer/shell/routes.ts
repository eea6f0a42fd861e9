/*
 * Joins the list of pages with the components that draw them, and finds the route for a path.
 * `PAGES` brings the patterns, their order and the redirects, `SCREENS` the components, and
 * `ROUTES` merges the two once as the module loads. `matchRoute` walks that list and falls back to
 * `NOT_FOUND`. Each screen's import sits in a function given to `dynamic`, so loading the routes
 * doesn't by itself run the screens' modules.
 */
import type { ComponentType } from 'react';
import { dynamic } from '../kit/dynamic';
import { matchPattern, NOT_FOUND_PAGE, PAGES, type Page, type ScreenPattern } from '../navigation/pages';

/**
 * A route has either a component or a redirect. The other one is declared as undefined, so that
 * code can read both without a cast and a check of one tells the compiler about the other.
 */
export type Route = Page &
  ({ component: ComponentType; redirect?: undefined } | { redirect: string; component?: undefined });

/** The screen that people come for; the window loads it ahead once it has nothing else to do. */
export const loadRoomScreen = () => import('../screens/room/room-page');

/**
 * The `Record` makes the compiler ask for an entry for every `ScreenPattern` and refuse unknown
 * ones. The order of the entries has no effect on matching, which follows `PAGES`. The room goes
 * through `loadRoomScreen`, so loading it ahead and showing it share one module.
 */
const SCREENS: Record<ScreenPattern, ComponentType> = {
  '/dashboard': dynamic(async () => (await import('../screens/dashboard/sessions-dashboard')).SessionsDashboard),
  '/create': dynamic(
    async () => (await import('../screens/dashboard/create-session-redirect-page')).CreateSessionRedirectPage,
  ),
  '/room/:id/agents/new': dynamic(async () => (await import('../screens/room/add-agent-screen')).AddAgentScreen),
  '/room/:id': dynamic(async () => (await loadRoomScreen()).RoomPage),
  '/issues': dynamic(async () => (await import('../screens/issues/issues-page')).IssuesPage),
  '/issues/new': dynamic(async () => (await import('../screens/issues/new-issue-redirect-page')).NewIssueRedirectPage),
  '/issues/:id/pr': dynamic(async () => (await import('../screens/issues/issue-pr-screen')).IssuePrScreen),
  '/issues/:id': dynamic(async () => (await import('../screens/issues/issue-detail-page')).IssueDetailPage),
  '/swarms': dynamic(async () => (await import('../screens/swarms/swarms-page')).SwarmsPage),
  '/swarms/:id': dynamic(async () => (await import('../screens/swarms/swarm-detail-page')).SwarmDetailPage),
  '/automations': dynamic(async () => (await import('../screens/automations/automations-screen')).AutomationsScreen),
  '/automations/new': dynamic(
    async () => (await import('../screens/automations/automation-create-screen')).AutomationCreateScreen,
  ),
  '/automations/:id': dynamic(
    async () => (await import('../screens/automations/automation-detail-screen')).AutomationDetailScreen,
  ),
  '/pulse': dynamic(async () => (await import('../screens/dashboard/pulse-page')).PulsePage),
  '/wall': dynamic(async () => (await import('../screens/dashboard/board-page')).BoardPage),
  '/ask': dynamic(async () => (await import('../screens/memory/ask-nuvra-screen')).AskNuvraScreen),
  '/knowledge': dynamic(async () => (await import('../screens/memory/knowledge-screen')).KnowledgePage),
  '/skills': dynamic(async () => (await import('../screens/skills/skills-screen')).SkillsScreen),
  '/skills/new': dynamic(async () => (await import('../screens/skills/skill-create-screen')).SkillCreateScreen),
  '/skills/:id': dynamic(async () => (await import('../screens/skills/skill-detail-screen')).SkillDetailScreen),
  '/artifacts/new': dynamic(async () => (await import('../screens/artifacts/doc-create-screen')).DocCreateScreen),
  '/artifacts': dynamic(async () => (await import('../screens/artifacts/artifacts-screen')).ArtifactsScreen),
  '/integrations': dynamic(async () => (await import('../screens/integrations/integrations-page')).IntegrationsPage),
  '/settings': dynamic(async () => (await import('../screens/settings/settings-page')).SettingsPage),
  '/org/:id/settings': dynamic(
    async () => (await import('../screens/settings/org-settings-redirect-page')).OrgSettingsRedirectPage,
  ),
  '/invite/:code': dynamic(async () => (await import('../screens/account/invite-page')).InvitePage),
  '/org-invite/:code': dynamic(async () => (await import('../screens/account/org-invite-page')).OrgInvitePage),
  '/machines': dynamic(async () => (await import('../screens/machines/machines-screen')).MachinesScreen),
  '/notifications': dynamic(
    async () => (await import('../screens/notifications/notifications-screen')).NotificationsScreen,
  ),
  '/docs/:id': dynamic(async () => (await import('../screens/artifacts/doc-screen')).DocScreen),
  '/profile': dynamic(async () => (await import('../screens/account/profile-screen')).ProfileScreen),
  '/preferences': dynamic(async () => (await import('../screens/account/preferences-screen')).PreferencesScreen),
};

/** What each path shows, in the order of the pages. */
export const ROUTES: readonly Route[] = PAGES.map(({ redirect, ...page }) =>
  redirect === undefined ? { ...page, component: SCREENS[page.pattern as ScreenPattern] } : { ...page, redirect },
);

/**
 * Built apart from the merge above, because `matchRoute` hands it out itself when its loop finds
 * nothing.
 */
export const NOT_FOUND: Route = {
  ...NOT_FOUND_PAGE,
  component: dynamic(async () => (await import('../screens/not-found/not-found-screen')).NotFoundScreen),
};

/**
 * Always answers with a route, so callers need no check for null. A redirect is returned like a
 * page and not followed: whoever calls this has to look at `route.redirect`. For example,
 * `/issues/42/pr` gives the route of `/issues/:id/pr` with `{ id: '42' }`.
 */
export function matchRoute(pathname: string): { route: Route; params: Record<string, string> } {
  // The first fit wins. `/issues/new` would also fit `/issues/:id` with the id "new", so a pattern
  // with a fixed word has to come before its sibling with a parameter in `PAGES`.
  for (const route of ROUTES) {
    const params = matchPattern(route.pattern, pathname);
    // A pattern without parameters gives an empty object, which still counts as a match.
    if (params) return { route, params };
  }
  return { route: NOT_FOUND, params: {} };
}
