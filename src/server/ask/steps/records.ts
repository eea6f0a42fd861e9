import { wordsOf } from '../../search/words';
import { type Found, hasWords, ONLY_THIS_ROOM, type Search, type StepResult, skipped, subtitleOf } from '../found';
import { coverageOf } from '../held-words';
import { OPEN_STATES, type RecordKind, STATES, type State } from '../states';
import { lastMs, nameOfSpan, type Span, timeNamedIn, WEEK_MS } from '../time-span';
import { type RecordFilter, recordsIn, type WorkRecord } from './former-records';

/** Of each kind, how many are read and listed. */
const [MAX_READ, MAX_LISTED] = [200, 40];
/** How much of what is asked about a title must hold. */
const ABOUT = 0.65;
const MIN_SHARE = 0.4;
/** From here on it surely is about that. */
const [EXACT, MOST] = [0.9, 0.5];
const ALL_STATES = Object.keys(STATES) as State[];

const SAID: [State[], one: string, many: string][] = [
  [OPEN_STATES, 'is open', 'are open'],
  [['failed'], 'has failed', 'have failed'],
  [['review'], 'is in review', 'are in review'],
  [['waiting'], 'needs input', 'need input'],
  [['running'], 'is running', 'are running'],
  [['done'], 'is done', 'are done'],
  [['cancelled'], 'is cancelled', 'are cancelled'],
  [['draft'], 'is a draft', 'are drafts'],
];
const NOUNS: Record<RecordKind, string> = {
  issue: 'issue',
  'pull request': 'pull request',
  swarm: 'swarm',
  'agent run': 'agent run',
  automation: 'automation run',
};

const foundOf = (search: Search, record: WorkRecord, score: number, heading: string): Found => {
  const { id, label, title, text, href, at, personId, who, place } = record;
  return {
    kind: record.kind === 'issue' || record.kind === 'pull request' ? 'issue' : 'event',
    id,
    title,
    subtitle: subtitleOf(search, label, who, at),
    href,
    at,
    score,
    passages: [{ text: text || title }],
    heading,
    places: [place],
    deed: { personId, did: record.kind === 'issue' ? 'filed the issue' : 'had agents work on', what: title },
  };
};

/** The weightiest kinds first, and of each the newest. */
const listed = (search: Search, records: WorkRecord[], heading: string): Found[] =>
  records.slice(0, MAX_LISTED).map((record) => foundOf(search, record, 1, heading));

const nameOf = (search: Search): string => {
  const { people } = search.intent;
  if (!people?.isDoer) return '';
  const known = [...(search.names?.people ?? []), ...(search.names?.agents ?? [])];
  const names = people.ids.map((id) =>
    id === search.reach.personId ? 'you' : (known.find((each) => each.id === id)?.name ?? 'they'),
  );
  return [...new Set(names)].join(' or ');
};

function nounFor(kinds: RecordKind[] | undefined, count: number): string {
  const noun = kinds?.length === 1 ? NOUNS[kinds[0]!] : 'thing';
  return count === 1 ? noun : `${noun}s`;
}

interface Wish {
  filter: Omit<RecordFilter, 'limit'>;
  when: string;
  isFinished: boolean;
}

/** What is open has been so for long, and is so today, this week and "by Friday". */
const NOT_PAST = /^(?:by|until|till|today|tonight|tomorrow|this|next)\b/i;

function wishOf({ intent, clock }: Search): Wish {
  const { records, time = '', people, question = '' } = intent;
  const { kinds, states, asksWork } = records ?? {};
  const isDone = !states || states[0] === 'done';
  const isOfNow =
    states !== undefined && OPEN_STATES.includes(states[0]!) && NOT_PAST.test(time) && !/\bdid\b/i.test(question);
  const span: Span | undefined = isOfNow
    ? undefined
    : time
      ? timeNamedIn(time, clock)
      : isDone && !kinds
        ? lastMs(WEEK_MS, clock.now)
        : undefined;
  const isWork = asksWork === true && !states;
  return {
    filter: {
      kinds,
      // A person's work is also what they began; the team's is what came of it.
      states:
        isDone && !kinds
          ? isWork && people?.isDoer
            ? ALL_STATES
            : undefined
          : (states ?? (isWork ? ALL_STATES : undefined)),
      span,
      orBegan: (isWork && people?.isDoer) || !isDone,
      ...(people?.isDoer && { personIds: people.ids }),
    },
    when: span ? (time ? nameOfSpan(span, clock) : 'in the past week') : '',
    isFinished: isDone && !(isWork && (people?.isDoer || kinds)),
  };
}

/** How those in just these states stand. */
const saidOf = (states: State[] = []) =>
  SAID.find(([all]) => all.length === states.length && all.every((state) => states.includes(state)));

const inRow = (...parts: (string | undefined)[]): string => parts.filter(Boolean).join(' ');
const ofWhom = (name: string) => name && `of ${name === 'you' ? 'yours' : name}`;

function headingFor(search: Search, { filter, when, isFinished }: Wish, count: number): string {
  const name = nameOf(search);
  const { kinds, states } = filter;
  const [, one, many] = saidOf(states) ?? [];
  if (one || (kinds && !isFinished)) {
    return inRow(`${count}`, nounFor(kinds, count), ofWhom(name), count === 1 ? one : many, when);
  }
  if (isFinished) return inRow('Finished', name && `by ${name}`, when);
  return inRow(name === 'you' ? 'Your' : `${name || 'The team'}’s`, 'work', when);
}

function nothingFor(search: Search, { filter, when, isFinished }: Wish): string {
  const name = nameOf(search);
  const { kinds, states } = filter;
  const [, one] = saidOf(states) ?? [];
  if (one) return inRow(kinds?.length === 1 ? `No ${NOUNS[kinds[0]!]}` : 'Nothing', ofWhom(name), one, when);
  if (kinds && !isFinished) return inRow('I found no', nounFor(kinds, 1), ofWhom(name), when);
  return inRow(
    'I found nothing',
    name ? `that ${name} ${isFinished ? 'finished' : 'worked on'}` : 'that was finished',
    when,
  );
}

const LAST_BEFORE = 'The last before that';

/** All records of a kind, a state, a time, a person; when there are none, it says so, and what the last was. */
async function listStep(search: Search): Promise<StepResult> {
  const { db } = search.ctx;
  const wish = wishOf(search);
  const records = await recordsIn(db, search.reach, { ...wish.filter, limit: MAX_READ });
  const heading = headingFor(search, wish, records.length);
  if (records.length > 0) return { found: listed(search, records, heading), detail: heading };
  const nothing = nothingFor(search, wish);
  const { span } = wish.filter;
  const before =
    span && Number.isFinite(span.from)
      ? { ...wish.filter, span: { from: -Infinity, to: span.from }, orBegan: false }
      : undefined;
  const earlier = before ? await recordsIn(db, search.reach, { ...before, limit: 1 }) : [];
  const [last] = earlier.sort((a, b) => b.at - a.at);
  return {
    found: last ? listed(search, [last], LAST_BEFORE) : [],
    detail: nothing,
    note: `${nothing}.`,
  };
}

/** What anybody may look at. */
export async function inReview(asking: Search): Promise<Found[]> {
  const search = { ...asking, intent: { ...asking.intent, people: undefined } };
  const filter: Wish['filter'] = { states: ['review'] };
  const records = await recordsIn(search.ctx.db, search.reach, { ...filter, limit: MAX_READ });
  return listed(search, records, headingFor(search, { filter, when: '', isFinished: false }, records.length));
}

const shareOf = (topic: string[], title: string) => new Set(topic).size / Math.max(1, new Set(wordsOf(title)).size);

/** Those that are about what the question names. */
async function aboutStep(search: Search): Promise<StepResult> {
  const { ctx, reach, intent, clock, asked } = search;
  const { kinds, states, topic, isStatus } = intent.records!;
  const span = intent.time && intent.isPast ? timeNamedIn(intent.time, clock) : undefined;
  const records = await recordsIn(ctx.db, reach, {
    kinds,
    states: isStatus || !states ? ALL_STATES : states,
    span: isStatus ? undefined : span,
    orBegan: true,
    limit: MAX_READ,
  });
  const weighed = records.map((record) => ({ record, about: coverageOf(asked!, topic, record.title) }));
  // "Which issues are about customers?" may be told by what stands below the titles.
  const isInTexts = !isStatus && weighed.every(({ about }) => about < ABOUT);
  const matches = weighed
    .map(({ record, about }) => ({
      record,
      about: isInTexts ? coverageOf(asked!, topic, `${record.title}\n${record.text}`) : about,
    }))
    // One word of many in a title says little of what that is about.
    .filter(
      ({ about, record }) =>
        about >= ABOUT &&
        (!isStatus ||
          shareOf(topic, record.title) >= (kinds || states?.includes(record.state) ? MIN_SHARE / 2 : MIN_SHARE)),
    )
    .sort((a, b) => b.about - a.about || b.record.at - a.record.at);
  const best = matches[0]?.about ?? 0;
  const near = matches.filter(({ about }) => !isStatus || about >= best - 0.05).slice(0, isStatus ? 3 : MAX_LISTED);
  const heading = isStatus ? STANDS : headingFor(search, wishOf(search), near.length);
  const isLoose = (about: number, title: string) => isStatus && (about < EXACT || shareOf(topic, title) < MOST);
  const found = near.map(({ record, about }) => ({
    ...foundOf(search, record, about, heading),
    isLoose: isLoose(about, record.title),
  }));
  return { found, detail: heading };
}

function memberStep(search: Search): StepResult {
  const { ctx, reach, intent } = search;
  if (reach.isOnlyRoom) return skipped(ONLY_THIS_ROOM);
  const all = ctx.db
    .prepare<[string], { id: string; name: string; role: string; at: number }>(
      `SELECT p.id, p.name, m.role, m.joined_at AS at FROM members m JOIN people p ON p.id = m.person_id
       WHERE m.org_id = ? ORDER BY m.joined_at`,
    )
    .all(reach.orgId);
  const asked = intent.isWhoIs ? all.filter(({ id }) => intent.people?.ids.includes(id)) : [];
  const members = asked.length > 0 ? asked : all;
  const heading =
    asked.length > 0
      ? 'In this workspace'
      : members.length === 1
        ? '1 person is in this workspace'
        : `${members.length} people are in this workspace`;
  const found = members.map(
    ({ id, name, role, at }): Found => ({
      kind: 'event',
      id,
      title: name,
      subtitle: role,
      href: null,
      at,
      score: 1,
      passages: [{ text: `${name} is in the workspace as ${role}.` }],
      heading,
      places: ['shared'],
    }),
  );
  return { found, detail: heading };
}

export const STANDS = 'How it stands';

export function recordStep(search: Search): StepResult | Promise<StepResult> {
  const { asksNeeds, asksSaid, asksNews, records, time, unknownTime } = search.intent;
  if (
    (asksNeeds && !records) ||
    asksSaid ||
    search.judgedPostId ||
    !(records || asksNews || time || search.intent.asksMembers)
  ) {
    return skipped('The question doesn’t ask what happened');
  }
  if (search.intent.asksMembers) return memberStep(search);
  if (unknownTime) {
    const note = `I don’t know when “${unknownTime}” is. Name a date, a weekday or a month.`;
    return { found: [], detail: note, note };
  }
  if (records && records.topic.length > 0) return aboutStep(search);
  if (!hasWords(search.intent)) return listStep(search);
  return skipped('The question asks for a fact');
}
