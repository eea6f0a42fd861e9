import type { Ref } from 'react';
import { LazyRichEditor } from './lazy-rich-editor';
import type { RichEditorHandle } from './rich-prompt-editor';

interface Props {
  ref?: Ref<RichEditorHandle>;
  /** Markdown. */
  value: string;
  onChange: (markdown: string) => void;
  placeholder?: string;
  ariaLabel: string;
  disabled?: boolean;
  minRows?: number;
  maxRows?: number;
  autoFocus?: boolean;
}

/** The rich editor for long texts of a form: Enter begins a new paragraph and never sends anything. */
export const RichTextField = ({ minRows = 6, maxRows = 16, ...rest }: Props) => (
  <LazyRichEditor expanded enterSubmits={false} minRows={minRows} maxRows={maxRows} {...rest} />
);
