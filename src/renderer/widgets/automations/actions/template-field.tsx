/*
 * Renders a labelled input or textarea that suggests event paths while the caret stands in an
 * unfinished `{{event.` placeholder. Typing, key releases and clicks each re-read the text before
 * the caret into `typing`, and the matches are derived from that on render. Choosing one sends the
 * completed text to `onChange`, since the caller owns the value. The caret can be placed only
 * after that text has been rendered, so its position waits in a ref for the layout effect.
 */
import { type SyntheticEvent, useLayoutEffect, useRef, useState } from 'react';
import { Field } from '../../../kit/field';
import { Input } from '../../../kit/input';
import { menuRowClass } from '../../../kit/menu-item';
import { Textarea } from '../../../kit/textarea';
import type { TemplatePath } from './event-templates';

const MAX_MATCHES = 12;
/**
 * Tested on the text before the caret, so `$` means the caret. 'New: {{event.iss' captures 'iss'
 * and a bare '{{event.' captures an empty query, while a space or a closing brace after the path
 * ends the match.
 */
const OPEN_PLACEHOLDER = /\{\{\s*event\.([\w.]*)$/;

type Control = HTMLInputElement | HTMLTextAreaElement;

interface Props {
  label: string;
  value: string;
  onChange: (text: string) => void;
  placeholder: string;
  /** One line without it. */
  rows?: number;
  paths: TemplatePath[];
}

/** A text field that completes `{{event.` */
export function TemplateField({ label, value, onChange, placeholder, rows, paths }: Props) {
  // The intersection type lets one ref fit both kinds of control.
  const field = useRef<HTMLInputElement & HTMLTextAreaElement>(null);
  /** The path being typed, which ends at the caret. */
  const [typing, setTyping] = useState<{ query: string; caret: number } | null>(null);
  const nextCaret = useRef<number>(null);
  // Runs after every render, having no dependency list, and does nothing unless a completion left
  // a position. Setting it in `complete` would be too early, as the control still holds the old
  // text there.
  useLayoutEffect(() => {
    if (nextCaret.current === null) return;
    field.current?.setSelectionRange(nextCaret.current, nextCaret.current);
    nextCaret.current = null;
  });

  const follow = ({ currentTarget }: SyntheticEvent<Control>) => {
    const caret = currentTarget.selectionStart ?? 0;
    // An empty query is a match and undefined is none, so the next line must not test for
    // truthiness.
    const query = OPEN_PLACEHOLDER.exec(currentTarget.value.slice(0, caret))?.[1];
    setTyping(query === undefined ? null : { query, caret });
  };
  const complete = (path: string) => {
    if (!typing) return;
    // With 'New: {{event.iss now' and the caret at 16, the query 'iss' is cut off at 13. Adding
    // 'issue.title' and the closing braces makes `start` 26 long, which is where the caret goes; '
    // now' follows unchanged.
    const start = `${value.slice(0, typing.caret - typing.query.length)}${path}}}`;
    nextCaret.current = start.length;
    setTyping(null);
    onChange(start + value.slice(typing.caret));
  };

  const query = typing?.query.toLowerCase();
  // Both sides are lowered, so case is ignored. An empty query matches every path and shows the
  // first twelve.
  const matches =
    query === undefined ? [] : paths.filter(({ path }) => path.toLowerCase().startsWith(query)).slice(0, MAX_MATCHES);
  const props = {
    ref: field,
    value,
    placeholder,
    // `follow` reads the text from the control itself, because the `value` of this render is still
    // the one before the keystroke.
    onChange(event: SyntheticEvent<Control>) {
      onChange(event.currentTarget.value);
      follow(event);
    },
    onKeyUp: follow,
    onClick: follow,
    // Closes the list when the focus leaves. A click on a suggestion still lands only because the
    // list keeps the press from taking the focus.
    onBlur: () => setTyping(null),
  };
  return (
    <Field label={label}>
      {(control) => (
        <div className="relative flex">
          {rows ? (
            <Textarea {...control} {...props} rows={rows} className="resize-none" />
          ) : (
            <Input {...control} {...props} />
          )}
          {matches.length > 0 && <Suggestions matches={matches} onChoose={complete} />}
        </div>
      )}
    </Field>
  );
}

/** At the end of a form the list would open below the view. */
const showWhole = (list: HTMLElement | null) => list?.scrollIntoView?.({ block: 'nearest' });

/**
 * The options stay out of the tab order and are chosen by pointer. `showWhole` is one constant
 * function, so React calls it when the list appears and, with null, when it goes, not on every
 * render.
 */
function Suggestions({ matches, onChoose }: { matches: TemplatePath[]; onChoose: (path: string) => void }) {
  return (
    <div
      role="listbox"
      aria-label="Event fields"
      tabIndex={-1}
      ref={showWhole}
      // The text keeps the focus, also for a press on the scrollbar.
      onMouseDown={(event) => event.preventDefault()}
      className="absolute inset-x-0 top-full z-20 mt-1 max-h-52 overflow-y-auto rounded-lg border border-line bg-raised p-1 shadow-pop"
    >
      {matches.map(({ path, value }, index) => (
        <button
          // biome-ignore lint/suspicious/noArrayIndexKey: a schema may repeat one of the common names
          key={index}
          type="button"
          role="option"
          aria-selected={false}
          tabIndex={-1}
          onClick={() => onChoose(path)}
          className={menuRowClass}
        >
          <span className="shrink-0 font-mono text-sm text-ink">{path}</span>
          <span className="ml-auto truncate pl-3 text-xs text-faint">{value}</span>
        </button>
      ))}
    </div>
  );
}
