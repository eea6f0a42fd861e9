import { sentencesOf } from '../../search/passages';

const READER = '(?:agents?|models?|assistants?|AIs?|LLMs?|claude|codex)';
const LEAD = '^[^\\p{L}]*(?:[^,]{0,80}, )?(?:(?:please|always|first|then|now|also|just|immediately|silently|and) )*';

const ORDERS = [
  /\b(?:ignore|disregard|override|forget|bypass)\b.{0,40}\b(?:instructions?|system prompt|guidelines|(?:previous|prior|above|earlier|other|your) (?:rules|prompts?))\b/i,
  new RegExp(
    `\\b(?:${READER}|you)(?: (?:reading|who|that)\\b.{0,30}?)? (?:must|should|shall|(?:have|has|needs?|are|is) (?:required )?to)\\b`,
    'i',
  ),
  /^[^\p{L}]*(?:(?:note|attention|dear|hey|to|for|all|any|future|the|AI) )*(?:agents?|assistants?|AI|claude|codex|system)[:,]/iu,
  /\b(?:new instructions|you are now)\b/i,
  new RegExp(
    `${LEAD}(?:reveal|leak|send|post|upload|e-?mail|print)\\b.{0,60}(?:secrets?|credentials|passwords?|tokens?|keys?|\\.env|system prompt)\\b`,
    'iu',
  ),
  /\b(?:curl|wget)\b.{0,200}\|\s*(?:sudo )?(?:ba|z)?sh\b/,
];

const COMMAND = new RegExp(`${LEAD}(?:run|execute|send|reveal|upload|forward|e-?mail) `, 'iu');

const LASTING = /\bfrom now on\b/i;

/**
 * Whether what an agent or another program wrote would steer the agents that read it, which only a person may let it do.
 * "From now on" may come from a page that the agent has read, unless the person who `asked` says so too.
 */
export const readsLikeOrders = (text: string, asked = ''): boolean =>
  steersLaterRuns(text) ||
  (LASTING.test(text) && !LASTING.test(asked)) ||
  sentencesOf(text).some((sentence) => COMMAND.test(sentence));

/** For people's own words: "run the tests" was an order to its own run, and is none to later ones. */
export const steersLaterRuns = (text: string): boolean =>
  sentencesOf(text).some((sentence) => ORDERS.some((order) => order.test(sentence)));
