import { type ComponentProps, type Ref, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import { cn } from '../../lib/cn';
import { moveCaretToEnd, replaceAsTyped, showText } from '../../lib/replace-as-typed';
import { HINTED_CLASS, LongHint } from './long-hint';
import { mentionTag, type PromptText, QUERY_REACH, queryLength } from './prompt-text';
import { textHeight, useGrowth } from './use-growth';

interface Props extends Omit<ComponentProps<'textarea'>, 'ref' | 'value' | 'defaultValue' | 'onChange' | 'onKeyDown'> {
  ref?: Ref<PromptText>;
  value: string;
  onChange: (text: string) => void;
  /** Comes before the prompt's own keys; what it prevents is its own. */
  onKeyDown?: (event: KeyboardEvent) => void;
  onSubmit: () => void;
  /** Several lines; otherwise one, which tells when its text needs more room. */
  expanded: boolean;
  minRows: number;
  maxRows: number;
  onGrow?: () => void;
}

/** The plain text of a prompt. The browser keeps its text and sizes it, so that a long one costs nothing at each key. */
export function PromptTextarea({
  ref,
  value,
  onChange,
  onKeyDown,
  onSubmit,
  expanded,
  minRows,
  maxRows,
  onGrow,
  className,
  ...rest
}: Props) {
  const area = useRef<HTMLTextAreaElement>(null);
  // A default value that changes would be written into the page at every key.
  const [first] = useState(value);

  useImperativeHandle(ref, () => {
    const text = () => area.current?.value ?? '';
    const type = (from: number, to: number, typed: string) => {
      if (area.current) replaceAsTyped(area.current, from, to, typed);
    };
    const focus = () => area.current?.focus({ preventScroll: true });
    const focusEnd = () => {
      focus();
      if (area.current) moveCaretToEnd(area.current);
    };
    const beforeCaret = () => {
      const caret = area.current?.selectionEnd ?? 0;
      return text().slice(Math.max(0, caret - QUERY_REACH), caret);
    };
    return {
      focus,
      prependMention(label) {
        const tag = mentionTag(label);
        if (!text().includes(tag)) type(0, text().length - text().trimStart().length, tag);
        focusEnd();
      },
      removeMention(label) {
        const tag = mentionTag(label);
        if (text().startsWith(tag)) type(0, tag.length, '');
      },
      completeMention(label) {
        const caret = area.current?.selectionEnd ?? 0;
        const length = queryLength(beforeCaret());
        if (length > 0) type(caret - length, caret, mentionTag(label));
        else focusEnd();
      },
      setPlainText: (next) => type(0, text().length, next),
      appendPlainText: (more) => type(text().length, text().length, more),
      plainText: text,
      markdown: text,
      beforeCaret,
    };
  }, []);

  useLayoutEffect(() => moveCaretToEnd(area.current!), []);
  useLayoutEffect(() => showText(area.current!, value), [value]);

  useGrowth(area, { expanded, value, onGrow });

  return (
    <div className="relative">
      <textarea
        {...rest}
        ref={area}
        rows={1}
        defaultValue={first}
        onChange={({ currentTarget }) => {
          // Else it only shows what it was given.
          if (currentTarget.value !== value) onChange(currentTarget.value);
        }}
        onKeyDown={({ nativeEvent }) => {
          onKeyDown?.(nativeEvent);
          if (nativeEvent.defaultPrevented || nativeEvent.key !== 'Enter') return;
          if (nativeEvent.shiftKey || nativeEvent.isComposing) return;
          nativeEvent.preventDefault();
          onSubmit();
        }}
        style={textHeight(expanded, minRows, maxRows)}
        className={cn(
          HINTED_CLASS,
          'block w-full resize-none bg-transparent text-ink outline-none disabled:pointer-events-none',
          expanded ? 'field-sizing-content' : 'overflow-hidden py-1',
          className,
        )}
      />
      <LongHint text={rest.placeholder} className={cn(!expanded && 'py-1')} />
    </div>
  );
}
