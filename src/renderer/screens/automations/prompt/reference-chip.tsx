import { BookOpen, FileText, Paperclip, X } from 'lucide-react';
import { Chip } from '../../../kit/chip';
import { IconButton } from '../../../kit/icon-button';
import { Picture } from '../../../kit/picture';
import { useObjectUrl } from '../../../lib/use-object-url';
import type { AutomationInputRef } from './prompt-references';

const ICONS = { skill: BookOpen, doc: FileText, file: Paperclip };
const PICTURE_ADDRESS = /\.(png|jpe?g|gif|webp)(\?.*)?$/i;

interface Props {
  reference: AutomationInputRef;
  /** The picture as it was picked. */
  preview?: Blob;
  onRemove: () => void;
}

export function ReferenceChip({ reference: { kind, label, url = '' }, preview, onRemove }: Props) {
  const Icon = ICONS[kind];
  const picture = useObjectUrl(preview) ?? (PICTURE_ADDRESS.test(url) ? url : null);
  return (
    <Chip className="h-7 max-w-60 pr-0">
      <Picture
        src={picture}
        className="size-4.5 shrink-0 rounded-xs object-cover"
        fallback={<Icon size={12} className="shrink-0 text-muted" />}
      />
      <span className="truncate">{label}</span>
      <IconButton
        size="sm"
        icon={X}
        label={`Remove ${label}`}
        tooltip=""
        className="-ml-1.5 hover:bg-transparent"
        onClick={onRemove}
      />
    </Chip>
  );
}
