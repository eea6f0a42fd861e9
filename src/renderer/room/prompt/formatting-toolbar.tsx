/*
 * Lays out the formatting buttons from a table, with a thin divider between groups. A click looks
 * up the named operation on the editor's handle and calls it, so the toolbar keeps no state and
 * doesn't show which formats are active.
 */
import {
  Bold,
  Code,
  Italic,
  Link,
  List,
  ListOrdered,
  type LucideIcon,
  SquareCode,
  Strikethrough,
  TextQuote,
} from 'lucide-react';
import { Fragment, memo, type RefObject } from 'react';
import { FormatButton } from './format-button';
import type { RichEditorHandle } from './rich-prompt-editor';

type Operation = keyof Omit<RichEditorHandle, 'focus'>;

/**
 * The type admits only handle methods whose names begin with "toggle" or "open", as they are
 * called without arguments. A group needs at least one entry, because its first label serves as
 * the group's key.
 */
const GROUPS: [label: string, icon: LucideIcon, operation: Operation & `${'toggle' | 'open'}${string}`][][] = [
  [
    ['Bold', Bold, 'toggleBold'],
    ['Italic', Italic, 'toggleItalic'],
    ['Strikethrough', Strikethrough, 'toggleStrike'],
  ],
  [
    ['Quote', TextQuote, 'toggleQuote'],
    ['Link', Link, 'openLinkDialog'],
  ],
  [
    ['Bulleted list', List, 'toggleBulletList'],
    ['Numbered list', ListOrdered, 'toggleOrderedList'],
  ],
  [
    ['Inline code', Code, 'toggleCode'],
    ['Code block', SquareCode, 'toggleCodeBlock'],
  ],
];

/** Drawn once, not at every key. */
export const FormattingToolbar = memo(function FormattingToolbar({
  editor,
}: {
  /**
   * Read at the click, not while drawing: the ref object stays the same, so `memo` can skip
   * redraws, and a click before the editor is there does nothing.
   */
  editor: RefObject<RichEditorHandle | null>;
}) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a frame of its own
    <div role="group" aria-label="Formatting" className="flex flex-wrap items-center gap-0.5">
      {GROUPS.map((group, index) => (
        <Fragment key={group[0]![0]}>
          {index > 0 && <span aria-hidden className="mx-1 h-4 w-px bg-line" />}
          {group.map(([label, Icon, operation]) => (
            <FormatButton key={label} label={label} onClick={() => editor.current?.[operation]()}>
              <Icon size={14} />
            </FormatButton>
          ))}
        </Fragment>
      ))}
    </div>
  );
});
