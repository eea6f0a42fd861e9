import { type ReactNode, type RefObject, useEffect, useEffectEvent, useId, useState } from 'react';
import { useLayer } from '../../lib/layers';
import { listen } from '../../lib/listen';
import { type MentionOption, offeredMentions } from '../context/mentions';
import { activeMentionQuery, type PromptText } from '../prompt/prompt-text';
import { MentionFace } from './mention-face';
import { matchSlashCommands, type SlashCommand, slashQuery } from './slash-commands';
import { type Suggestion, Suggestions } from './suggestions';

const GROUPS = { nuvra: 'Ardix', agent: 'Agents', person: 'People' };

const commandRow = ({ name, description }: SlashCommand): Suggestion => ({
  id: name,
  content: (
    <>
      <span className="shrink-0 font-mono text-sm text-ink">/{name}</span>
      <span className="min-w-0 truncate text-sm text-muted">{description}</span>
    </>
  ),
});
const mentionRow = (option: MentionOption): Suggestion => ({
  id: `${option.kind}:${option.id}`,
  group: GROUPS[option.kind],
  content: (
    <>
      <MentionFace option={option} size={option.kind === 'nuvra' ? 22 : 24} />
      <span className="min-w-0 truncate">{option.label}</span>
      {option.status && (
        <span className="ml-auto max-w-1/2 shrink-0 truncate pl-3 text-xs text-faint">{option.status}</span>
      )}
    </>
  ),
});

interface Options {
  prompt: RefObject<PromptText | null>;
  /** The draft as the prompt reports it. */
  value: string;
  commands: readonly SlashCommand[];
  mentions: readonly MentionOption[];
  /** Puts the chosen one in the place of what was typed. */
  onMention: (option: MentionOption) => void;
}

export interface ComposerSuggestions {
  /** The list, while there is one. */
  list: ReactNode;
  /** The id of the highlighted row. */
  activeId: string | undefined;
  /** Call it with each change of the draft by the person. */
  typed: (value: string) => void;
  onKeyDown: (event: KeyboardEvent) => void;
}

const NOTHING_TYPED = { value: '', command: null as string | null, before: '' };

/** The commands and people that fit what is being typed, picked with the keys or the mouse. */
export function useSuggestions({ prompt, value, commands, mentions, onMention }: Options): ComposerSuggestions {
  const id = useId();
  /** What stood there at the last key; a draft that was changed otherwise offers nothing. */
  const [typed, setTyped] = useState(NOTHING_TYPED);
  const [active, setActive] = useState(0);
  /** The draft at which the list was sent away; it comes back with the next change. */
  const [dismissed, setDismissed] = useState<string | null>(null);

  const offeredCommands = typed.command === null ? [] : matchSlashCommands(commands, typed.command);
  const mention = offeredCommands.length === 0 && mentions.length > 0 ? activeMentionQuery(typed.before) : null;
  // Ardix is asked only at the beginning.
  const isFirst = mention !== null && typed.before.trim().length === mention.length + 1;
  const offeredPeople =
    mention === null
      ? []
      : offeredMentions(isFirst ? mentions : mentions.filter(({ kind }) => kind !== 'nuvra'), mention);
  const count = offeredCommands.length + offeredPeople.length;
  const isOpen = count > 0 && typed.value === value && value !== dismissed;
  const index = Math.min(active, count - 1);

  const beforeCaret = () => prompt.current?.beforeCaret() ?? '';
  const follow = (next: string) => {
    const command = commands.length > 0 ? slashQuery(prompt.current?.plainText() ?? '') : null;
    setTyped({ value: next, command, before: beforeCaret() });
    setActive(0);
    if (next !== dismissed) setDismissed(null);
  };
  // What was sent may be refused and come back, and its list would cover the reason.
  useEffect(() => {
    if (!value) setTyped((last) => (last.value ? NOTHING_TYPED : last));
  }, [value]);
  useLayer(isOpen, () => setDismissed(value));

  const pick = (at: number) => {
    const name = offeredCommands[at]?.name;
    const person = offeredPeople[at];
    if (name !== undefined) prompt.current?.setPlainText(`/${name}`);
    else if (person) onMention(person);
    setDismissed(prompt.current?.markdown() ?? '');
  };

  // The caret may leave what was being typed.
  const moved = useEffectEvent(() => {
    const before = beforeCaret();
    if (before !== typed.before) setTyped({ ...typed, before });
  });
  useEffect(() => {
    if (isOpen) return listen(document, { selectionchange: () => moved() });
  }, [isOpen]);

  const onKeyDown = (event: KeyboardEvent) => {
    // An input method has a list of its own for these keys.
    if (!isOpen || event.isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      event.preventDefault();
      setActive((index + step + count) % count);
      return;
    }
    if (event.key !== 'Tab' && (event.key !== 'Enter' || event.shiftKey)) return;
    // A command that stands there in full is sent.
    if (event.key === 'Enter' && offeredCommands[index]?.name === prompt.current?.plainText().slice(1)) return;
    event.preventDefault();
    pick(index);
  };

  const isCommands = offeredCommands.length > 0;
  return {
    list: isOpen && (
      <Suggestions
        id={id}
        label={isCommands ? 'Commands' : 'Mention an agent or teammate'}
        rows={isCommands ? offeredCommands.map(commandRow) : offeredPeople.map(mentionRow)}
        active={index}
        onPick={pick}
      />
    ),
    activeId: isOpen ? `${id}-${index}` : undefined,
    typed: follow,
    onKeyDown,
  };
}
