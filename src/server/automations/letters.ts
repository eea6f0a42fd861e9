import { isAppPath } from '../../common/app-path';
import type { AutomationAction, AutomationDelivery, NotifyAction, SpacePostAction } from '../../common/automations';
import { beginning, oneLine } from '../../common/shorten';
import type { ServerContext } from '../core/app';
import { insertRow } from '../core/insert-row';
import { newId } from '../core/secrets';
import { automationPath } from './automation';
import { asMarkdownText, fillTemplate } from './event-record';
import { type AutomationRunRow, eventOfRun, settingsOfRun } from './run';
import { wakeClock } from './wake';

/** An action with its texts filled in. An empty body or message stands for the run's result. */
type Letter = (NotifyAction | SpacePostAction) & { title: string };

const MAX_TITLE = 200;
const MAX_TEXT = 20_000;

const isWebAddress = (href: string) => /^https?:\/\/\S+$/i.test(href) && URL.canParse(href);

function letterFor(run: AutomationRunRow, name: string, action: AutomationAction): Letter {
  const event = eventOfRun(run);
  const fill = (template: string, write?: (text: string) => string) =>
    beginning(fillTemplate(template, event, write).trim(), MAX_TEXT);
  // One that stands for many says so, whichever parts of the latest event it names.
  const sumUp = (text: string, ...others: string[]) =>
    !event?.more || !text || [text, ...others].some((each) => each.includes(`${event.more}`))
      ? text
      : `${event.more}, the latest: ${text}`;
  if (action.type === 'space_post') {
    return { ...action, title: name, message: sumUp(fill(action.message, asMarkdownText)) };
  }
  const href = fill(action.href);
  const page = automationPath(run.automation_id, { tab: 'runs', run: run.id });
  return {
    ...action,
    title: beginning(oneLine(fill(action.title)), MAX_TITLE) || name,
    body: sumUp(fill(action.body), fill(action.title)),
    href: isAppPath(href) || isWebAddress(href) ? href : page,
  };
}

/** Puts what the run's actions send into the outbox, in the transaction that ends it. */
export function storeLetters(ctx: ServerContext, run: AutomationRunRow): void {
  const { name, actions } = settingsOfRun(run);
  const about = { automation_id: run.automation_id, run_id: run.id, next_try_at: Date.now(), created_at: Date.now() };
  for (const action of JSON.parse(actions) as AutomationAction[]) {
    const letter = JSON.stringify(letterFor(run, name, action));
    const channels: AutomationDelivery['channel'][] = action.type === 'notify' ? action.channels : ['space'];
    for (const channel of new Set(channels)) {
      insertRow(ctx.db, 'automation_deliveries', { ...about, id: newId('dlv_'), channel, letter });
    }
  }
  wakeClock(ctx);
}
