import type { Entitlements } from '../../../../common/api/keys';

const PLAN_LABELS = new Map(Object.entries({ free: 'Free', team: 'Team', business: 'Business' }));

const TOKEN_USAGE_SURFACE_LABELS = new Map(
  Object.entries({
    room: 'Rooms',
    issue: 'Issues',
    automation: 'Automations',
    swarm: 'Swarms',
    ask: 'Ask Nuvra',
    nuvra_model: 'Nuvra models',
  }),
);

export const planLabel = (plan = 'free'): string => PLAN_LABELS.get(plan) ?? plan;

export const surfaceLabel = (surface: string): string => TOKEN_USAGE_SURFACE_LABELS.get(surface) ?? surface;

export const dollars = (cents = 0): string => `$${(cents / 100).toFixed(2)}`;

/** Nothing above 0 means that the backend reported no cost. */
export const costLabel = (cents: number): string => (cents <= 0 ? '—' : cents < 1 ? '<$0.01' : dollars(cents));

export type Limit = Entitlements['limits'][string];

function formatLimit(limit: Limit): string {
  if (typeof limit === 'boolean') return limit ? 'Included' : 'Not included';
  return String(limit ?? 'Unlimited');
}

/** How full a meter's bar is, and its tone. */
export function meterFill(used: number, limit: Limit) {
  const percent = typeof limit === 'number' && limit > 0 ? Math.min(100, Math.round((used * 100) / limit)) : 0;
  return { percent, tone: percent >= 90 ? 'danger' : percent >= 70 ? 'warning' : 'accent' } as const;
}

export function limitsSentence({ limits, usage }: Entitlements): string {
  const sentences = [
    `Up to ${formatLimit(limits.maxConcurrentIssues)} issues run at once.`,
    `Sandbox overage ${limits.allowOverage ? 'is metered' : 'is blocked'}.`,
    'Local CLI sessions are not counted against hosted minutes.',
    `Each automation caps its own runs at the number set on that automation (default ${usage.automationRunsPerDayDefault ?? 100} per 24 hours).`,
    'Triggers have no workspace cap.',
    'Ask Nuvra’s daily cap is per person.',
  ];
  if (typeof limits.swarmBudgetUsd === 'number')
    sentences.push(`A swarm’s budget cannot exceed $${limits.swarmBudgetUsd}.`);
  return sentences.join(' ');
}
