import {
  Bold,
  Code,
  Heading2,
  Image,
  Italic,
  Link,
  ListChecks,
  LoaderCircle,
  type LucideIcon,
  Quote,
  Table,
} from 'lucide-react';
import { IconButton } from '../../kit/icon-button';

/** What goes before and after the selection, and between them when nothing is selected. */
export type MarkdownForm = [before: string, after?: string, placeholder?: string];

const TOOLS: { label: string; icon: LucideIcon; form?: MarkdownForm }[] = [
  { label: 'Bold', icon: Bold, form: ['**', '**', 'bold text'] },
  { label: 'Italic', icon: Italic, form: ['_', '_', 'italic text'] },
  { label: 'Heading', icon: Heading2, form: ['## ', '', 'Heading'] },
  { label: 'Link', icon: Link, form: ['[', '](https://)', 'link text'] },
  { label: 'Image', icon: Image },
  { label: 'Code block', icon: Code, form: ['```\n', '\n```', 'code'] },
  { label: 'Checklist', icon: ListChecks, form: ['- [ ] ', '', 'task'] },
  { label: 'Table', icon: Table, form: ['| Column | Column |\n| --- | --- |\n| Cell | Cell |\n'] },
  { label: 'Quote', icon: Quote, form: ['> ', '', 'quote'] },
];

interface Props {
  onInsert: (form: MarkdownForm) => void;
  onImage: () => void;
  isUploading: boolean;
  disabled: boolean;
}

export function DocToolbar({ onInsert, onImage, isUploading, disabled }: Props) {
  return (
    <div className="flex flex-wrap items-center gap-0.5 border-b border-line p-1.5">
      {TOOLS.map(({ label, icon, form }) => (
        <IconButton
          key={label}
          icon={icon}
          label={label}
          size="sm"
          disabled={disabled}
          onClick={form ? () => onInsert(form) : onImage}
        />
      ))}
      {isUploading && (
        <span role="status" className="ml-auto flex items-center gap-1.5 px-2 text-sm text-muted">
          <LoaderCircle size={14} className="animate-spin" />
          Uploading…
        </span>
      )}
    </div>
  );
}
