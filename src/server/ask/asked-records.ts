/** Which records a question asks for: "Which issues are open?", "What did we finish?", "Is the export done?" */
import { wordsOf } from '../search/words';
import { OPEN_STATES, type RecordKind, type State } from './states';

export interface AskedRecords {
  kinds?: RecordKind[];
  /** Absent where it asks for no state. */
  states?: State[];
  /** What was begun or done counts, and not only what was finished. */
  asksWork: boolean;
  isCount: boolean;
  /** What they are to be about. Without any it asks for all. */
  topic: string[];
  /** It asks how one thing stands, so its states say only what people hope for. */
  isStatus: boolean;
}

const KINDS: [RecordKind, RegExp][] = [
  ['issue', /\b(?:issues?|tasks|bugs|to-?dos)\b/gi],
  ['pull request', /\b(?:pull requests?|prs?|merge requests?)\b/gi],
  ['swarm', /\bswarms?\b/gi],
  ['automation', /\bautomations?\b/gi],
  ['agent run', /\b(?:agent )?runs(?! (?:on|in|at|out|behind)\b)|\bagents?['’]? (?:run|work)\b/gi],
];

/** They may be those of customers, of a concert or a train: only how work stands tells that issues are meant. */
const TICKETS = /\btickets?\b/gi;
const OF_WORK =
  /\b(?:filed?|assigned|triaged?|fix(?:ed)?|solved?|resolved?|done|open|in progress|in review|(?:needs?|wait(?:s|ing) for) (?:an? |any |some |our |your |my )?(?:input|answers?|reply|decisions?|reviews?)|blocked|stuck|failed|unfinished|backlog|(?:from|by|for) me|of mine|I (?:have )?(?:opened|created|filed)|my (?:\w+ )?tickets?)\b|\bwork\w* on\b/i;

/** "The waiting list" and "our open day" are things of that name, and tell of no work that waits or is open. */
const NAMED =
  /(?<=\b(?:the|an?|our|my|your|their|this|that|any|on|for|from|in|of) )(?:waiting|running|open|opening|closing|closed|shipping|release|fixed|draft|review|done|pending|standing) (?!(?:reviews?|issues?|tickets?|tasks?|bugs?|to-?dos?|pull|prs?|merge|swarms?|automations?|runs?|agents?|things?|items?|stuff|work|ones?|points?|questions?|jobs?|features?|problems?|for|from|on|in|at|by|to|of|up|out|and|or|right|now|today|this|last|since|yet|already|is|are|was|were|the|an?|our|my|your|it)\b)\p{L}+/giu;
/** "How do I release something?" asks for no list of what was released. */
const ASKS_WAY = /^\W*(?:why|how (?!many|much)|when)\b/i;
/** "How do I open a ticket?" and "What do we do if something fails?" */
const ASKS_WHAT_TO_DO =
  /^\W*how (?:do|does|can|could|should|would|must) (?:I|we|you|they|one|people|customers)\b|^\W*what (?:do|does|can|could|should|would|must|happens)\b.*\b(?:if|when|whenever|once)\b/i;
/** Who is asked for is no work, however it stands. */
const OF_PEOPLE =
  /\b(?:how many|which|are|were) (?:\p{L}+ )?(?:people|persons|customers|guests|members)\b(?! (?:\p{L}+ )?(?:working|busy)\b)/iu;

const NOT = "(?:\\bnot|n['’]t|\\bnever|\\bnobody)(?: \\w+){0,3}? ";
const FINISHED =
  'done|finish(?:ed)?|complete[d]?|clos(?:e|ed)|resolved?|fix(?:ed)?|solved?|ship(?:ped)?|merged?|land(?:ed)?|releas(?:e|ed)|deliver(?:ed)?|accomplish(?:ed)?|achieved?|ready|wrap(?:ped)? up|(?:knock|cross|tick|polish)(?:ed)? off|knocked out|put to bed';

/** What people do with work that is in review. */
const LOOK =
  '(?:review|check|proof-?read|(?:have a |take a )?look (?:at|over|through)|go (?:over|through)|read (?:over|through))';
const ANYBODY = '(?:I|we|any(?:one|body)|some(?:one|body))';
const MAY = '(?:can|could|should|must|may)';
const A_LOOK =
  '(?:(?:second|fresh|extra|other) )?(?:pair of eyes|opinion|look|check|proof-?reading|checking|reviewing)';

/** Whether it asks for what somebody is to look at. */
export const asksToLook = (question: string): boolean => new RegExp(`\\breview|\\b${LOOK}\\b`, 'i').test(question);

/** The first that fits holds. */
const STATES: [State[], RegExp][] = [
  [['queued', 'draft'], new RegExp(`(?:${NOT}(?:started|begun|picked up|work(?:ing|ed) on)|\\bunstarted)\\b`, 'gi')],
  [OPEN_STATES, new RegExp(`(?:${NOT}(?:${FINISHED})|\\b(?:unfinished|unresolved|unsolved|incomplete))\\b`, 'gi')],
  // "What still needs doing?" and "What has to be finished?"
  [
    OPEN_STATES,
    new RegExp(
      `\\b(?:still (?:working on|busy with)|(?:(?:needs?|ha(?:s|ve)|is|are|got)(?: still)? )?to (?:be|get) (?:${FINISHED})|(?:should|must)(?: I| we| still)* (?:be|get) (?:${FINISHED})|needs? (?:doing|finishing|fixing|sorting))\\b`,
      'gi',
    ),
  ],
  [
    ['failed'],
    /\b(?:fail(?:ed|s|ing|ures?)?|(?:went|gone|go) (?:wrong|south|sideways|badly|awry)|crashed|flop(?:s|ped)?|(?:fell|fallen) (?:through|flat)|(?:came|come) to nothing|bombed|backfired|(?:has|have|did)n['’]t (?:really )?(?:work(?:ed)?(?: out)?|(?:go|gone) (?:well|to plan)|pan(?:ned)? out|come off))\b/gi,
  ],
  [
    ['review'],
    new RegExp(
      [
        '(?:wait\\w* |ready |up |open )?(?:in|for|under|await\\w*|needs?|needing) (?:an? |being |be |code )*review(?:ed|ing|ers?)?',
        `to (?:${LOOK}|be (?:reviewed|checked|looked (?:at|over|through)))`,
        `(?<=\\b(?:${ANYBODY} ${MAY}|${MAY} ${ANYBODY}) )${LOOK}`,
        `(?:needs?|wants?) (?:an? |another |some )?${A_LOOK}`,
        '(?:open|pending) reviews?|reviews?(?= (?:is|are)(?: still)? (?:open|pending))|reviewed|unreviewed',
      ]
        .map((phrase) => `\\b(?:${phrase})\\b`)
        .join('|'),
      'gi',
    ),
  ],
  [
    ['waiting'],
    /\b(?:wait(?:s|ing)?(?: (?:for|on)(?: (?:an?|some|our|your|my|the|any))?(?: (?:input|answers?|reply|decisions?|somebody|someone|people|us))?)?|block(?:ed|ing)|stuck|on hold|needs? (?:an? |any |some |our |my )?(?:input|answers?|reply|decisions?|help)|pending)\b/gi,
  ],
  [
    ['running'],
    /(?<=\b(?:who(?:['’]s| is)|(?:is|are) (?:people|we|everybody|everyone|(?:the )?(?:team|others|agents)))(?: all| now| currently| busy| both)* )(?:working on|busy with)|\b(?:running(?: right now)?|in progress|under ?way|in the works|ongoing|in flight|being (?:worked on|done|built|fixed))\b/gi,
  ],
  [['queued', 'draft'], /\b(?:queued(?: up)?|in the queue|next up|in (?:the )?backlog)\b/gi],
  [['draft'], /\bdrafts\b/gi],
  [
    ['cancelled'],
    /\b(?:cancell?ed|(?<=\bdid\b.*)(?:cancel|give up|drop|scrap|shelve|ditch|axe)|abandoned|called off|dropped|scrapped|shelved|ditched|axed|given up)\b/gi,
  ],
  [
    OPEN_STATES,
    /\b(?:(?:still )?open|outstanding|(?<=\b(?:is|are|have|anything|something|nothing|things?|work|issues?|tasks?)(?: still| we)? |['’]s (?:still )?)left(?: to do| over)?|remain(?:s|ing)?|to do(?! (?:to|if|when|in case)\b)|on (?:(?:our|their|his|her|the team['’]s|everybody['’]s) | *)plates?|on (?:the|our) (?:to-?do )?list(?=\W*$)|loose ends|in the pipeline)\b/gi,
  ],
  [['done'], new RegExp(`\\b(?:got |get |been )?(?:${FINISHED})\\b`, 'gi')],
];

/** Beside another state they say no more: "What is left to review?" */
const STILL = /\b(?:waiting|left|open|pending|ready|remain(?:s|ing)?|outstanding)\b/gi;
/** Open ones may be for people to take. */
const JOBS = /(?<!\bopen )\bjobs\b(?!.*\bopen\b)/gi;

const WORK =
  /\b(?:work(?:ed|s|ing)? on|work(?:ed|ing)?|(?:been |get |got )?up to|doing|(?<=\b(?:did|has|have) .{0,40})do(?:ne)?|busy with|happen(?:ed|ing)?|going on|went on|(?<=\bdid \S+ )(?:file|create)|accomplish|get done)\b/gi;
const FORM =
  /\b(?:what(?:['’]s)?|which|who(?:['’]s)?|how many|any(?:thing|body|one)?|some(?:thing|body|one)?|does\s+need|list|show|give|all|everything|nothing|is there|are there|do we have|have we|did we|was|were)\b/i;
const HOW_IT_STANDS =
  /^(?:is|are|was|were|has|have|did|isn['’]t|hasn['’]t|haven['’]t|didn['’]t) (?!there\b|any)|\b(?:status|state|progress|news|updates?) (?:of|on|with|about|from|regarding)\b|\bwhat(?:['’]s| has| is)? (?:happened|happening|going on|up|the (?:status|state)) (?:to|with|on|of)\b|\bhow (?:far|is|are|['’]s)\b.*\b(?:going|coming|along|doing|far|progressing|are we|is it)\b|\bwho(?:['’]s| is| are)(?: currently| now)? (?:on|working on|doing|building|handling|fixing|busy with|taking care of|looking after)\b|\bwhen (?:did|was|were)\b|\bwho (?:has |had )?(?:already )?(?:\p{L}{2,}ed|built|wrote|made|did|found)\b/iu;
/** They only say that a list is wanted. */
const FILLING = new Set(
  `activity come came create file report raise add already any mine ours latest last recent newest anyone anybody
   nobody people agents busy anything around catch count currently does done everybody everyone everything get give
   going got happen happened happening items just kind list moment new news now number progress right show somebody
   someone something status state still summarise summarize summary team things thing today total up update updates
   work worked working workspace company yet far exactly lately stuff filed opened created have made make many much
   ever bug bugs feature features problem problems task issue error need needs want wants look assigned`.split(/\s+/),
);

export function askedRecords(question: string): AskedRecords | undefined {
  if (/\bwhere\b/i.test(question) || ASKS_WHAT_TO_DO.test(question)) return undefined;
  // Whoever opened an issue doesn't say that it is open.
  let rest = question.replace(/\b(?:did\s+open|(?:has|have|had)\s+opened)\b/gi, ' ');
  const named = wordsOf((rest.match(NAMED) ?? []).join(' '));
  rest = rest.replace(NAMED, ' ');
  const take = (pattern: RegExp): boolean => {
    const isThere = rest.search(pattern) >= 0;
    if (isThere) rest = rest.replace(pattern, ' ');
    return isThere;
  };
  const isStatus = HOW_IT_STANDS.test(question);
  const kinds = KINDS.flatMap(([kind, words]) => (take(words) ? [kind] : []));
  if (OF_WORK.test(question) && take(TICKETS) && !kinds.includes('issue')) kinds.push('issue');
  const states = STATES.find(([, words]) => take(words))?.[0];
  if (states) rest = rest.replace(STILL, ' ').replace(JOBS, ' ');
  const asksWork = take(WORK);
  const others = wordsOf(
    rest.replace(/\b(?:status|state|progress|happened|going|coming along|news|updates?)\b/gi, ' '),
  ).filter((word) => !FILLING.has(word));
  const topic = [...named, ...others];
  if (kinds.length === 0 && !states && !asksWork && !isStatus) return undefined;
  if (topic.length === 0 && (kinds.length > 0 || states || asksWork)) {
    const isOfWork = FORM.test(question) && !(states && (OF_PEOPLE.test(question) || ASKS_WAY.test(question)));
    if (kinds.length === 0 && !isOfWork) return undefined;
  } else if (!isStatus && kinds.length === 0) return undefined;
  return {
    ...(kinds.length > 0 && { kinds }),
    ...(states && { states }),
    asksWork: asksWork || !states,
    isCount: /\bhow many\b/i.test(question),
    topic,
    isStatus: isStatus && topic.length > 0,
  };
}
