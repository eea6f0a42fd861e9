/** A draft's arguments as texts that a person edits, and back. */
import type { ActionDraft } from '../../../../common/chat';

export type DraftArgs = ActionDraft['args'];
/** The edited texts by field. */
export type DraftEdits = ReadonlyMap<string, string>;

export const isActionDraftOpen = (status: ActionDraft['status']): boolean => status === 'draft' || status === 'failed';

/** A field with a place of its own on the card: the first of its keys that the arguments have. */
interface FieldLayout {
  label: string;
  keys: string[];
  /** A text of many lines; the others are rows. */
  isBody?: true;
  /** Counted, but it never blocks sending. */
  max?: number;
}

const SOCIAL_LIMITS = { x: 280, linkedin: 3000, redditTitle: 300 };

const EMAIL_FIELD_KEYS: FieldLayout[] = [
  { label: 'To', keys: ['recipient_email', 'to', 'to_email', 'to_emails', 'recipients', 'recipient'] },
  { label: 'Cc', keys: ['cc', 'cc_emails', 'cc_recipients'] },
  { label: 'Bcc', keys: ['bcc', 'bcc_emails', 'bcc_recipients'] },
  { label: 'Subject', keys: ['subject', 'title'] },
  { label: 'Body', keys: ['body', 'message_body', 'html_body', 'content', 'text'], isBody: true },
];

const SOCIAL_FIELD_KEYS = new Map<string, FieldLayout[]>(
  Object.entries({
    reddit: [
      { label: 'r/', keys: ['subreddit', 'sr', 'subreddit_name'] },
      { label: 'Title', keys: ['title'], max: SOCIAL_LIMITS.redditTitle },
      { label: 'Link', keys: ['url', 'link', 'link_url'] },
      { label: 'Reply', keys: ['thing_id', 'parent_id', 'parent', 'post_id'] },
      { label: 'Post', keys: ['text', 'body', 'selftext', 'markdown', 'md'], isBody: true },
    ],
    linkedin: [
      { label: 'Author', keys: ['author', 'actor'] },
      { label: 'Who', keys: ['visibility', 'visibility_enum'] },
      { label: 'Link', keys: ['url', 'article_url', 'link', 'link_url'] },
      {
        label: 'Post',
        keys: ['commentary', 'text', 'comment', 'comment_text', 'message'],
        isBody: true,
        max: SOCIAL_LIMITS.linkedin,
      },
    ],
    x: [
      { label: 'Reply', keys: ['reply_in_reply_to_tweet_id', 'in_reply_to_tweet_id', 'reply_to'] },
      { label: 'Quote', keys: ['quote_tweet_id'] },
      { label: 'Post', keys: ['text', 'tweet', 'status'], isBody: true, max: SOCIAL_LIMITS.x },
    ],
  } satisfies Record<string, FieldLayout[]>),
);

export const isSocialKind = (kind: string): boolean => SOCIAL_FIELD_KEYS.has(kind);

export interface DraftField {
  key: string;
  label: string;
  /** One line beside its label, a framed area under its label, or the bare body of a mail. */
  shape: 'row' | 'area' | 'body';
  isJson: boolean;
  max?: number;
}

const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string');
const isText = (value: unknown) => value == null || typeof value === 'string';

function isMultiline(field: string, value: unknown): boolean {
  if (typeof value !== 'string') return !isTextList(value);
  return value.length > 80 || /[\r\n]/.test(value) || /body|text|content|message|description/i.test(field);
}

/** The card's fields in order. Every argument is among them: nothing is sent unseen. */
export function draftFields({ kind, args }: Pick<ActionDraft, 'kind' | 'args'>): DraftField[] {
  const isEmail = kind === 'email';
  const isJson = (key: string) => !isText(args[key]) && !isTextList(args[key]);
  const layout = isEmail ? EMAIL_FIELD_KEYS : (SOCIAL_FIELD_KEYS.get(kind) ?? []);
  const known = layout.flatMap(({ label, keys, isBody, max }): DraftField | [] => {
    const key = keys.find((each) => Object.hasOwn(args, each));
    if (key === undefined) return [];
    return { key, label, shape: isBody ? (isEmail ? 'body' : 'area') : 'row', isJson: isJson(key), max };
  });
  const extra = Object.keys(args)
    .filter((key) => !known.some((field) => field.key === key))
    .map(
      (key): DraftField => ({
        key,
        label: key,
        shape: isMultiline(key, args[key]) ? 'area' : 'row',
        isJson: isJson(key),
      }),
    );
  const isMailBody = ({ shape }: DraftField) => shape === 'body';
  return [...known.filter((field) => !isMailBody(field)), ...extra, ...known.filter(isMailBody)];
}

export function draftFieldText(value: unknown): string {
  if (isText(value)) return (value as string | null | undefined) ?? '';
  return isTextList(value) ? value.join(', ') : JSON.stringify(value, null, 2);
}

function readField(field: string, current: unknown, text: string): unknown {
  if (isText(current)) return text;
  if (isTextList(current)) return text.split(/[,;\r\n]/).flatMap((piece) => piece.trim() || []);
  if (typeof current === 'boolean') return text.trim().toLowerCase() === 'true';
  if (typeof current === 'number') {
    if (!Number.isFinite(Number(text))) throw new Error(`${field} must be a number`);
    return Number(text);
  }
  try {
    return JSON.parse(text);
  } catch {
    throw new Error(`${field} is not valid JSON`);
  }
}

/** The arguments with the edits, each in the type that its field had. Throws a sentence that names the field. */
export const applyDraftEdits = (args: DraftArgs, edits: DraftEdits): DraftArgs => ({
  ...args,
  ...Object.fromEntries([...edits].map(([field, text]) => [field, readField(field, args[field], text)])),
});
