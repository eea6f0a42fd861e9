import { MessageSquareQuote, X } from 'lucide-react';
import { withoutMarkdownSigns } from '../../../common/notification-preview';
import { IconButton } from '../../kit/icon-button';
import type { ArdixContext } from './ardix-context';

const LABELS: Record<ArdixContext['kind'], string> = { selection: 'Selection', issue: 'Issue', room: 'Message' };

interface Props {
  context: Pick<ArdixContext, 'kind' | 'snippet'>;
  onRemove: () => void;
}

/** What the next message will quote. */
export function ArdixContextCard({ context, onRemove }: Props) {
  return (
    <div className="relative mb-2 w-fit max-w-md rounded-md border border-line bg-page py-2 pr-9 pl-3">
      <p className="line-clamp-4 text-sm wrap-anywhere whitespace-pre-wrap text-secondary">
        {withoutMarkdownSigns(context.snippet)}
      </p>
      <p className="mt-1 flex items-center gap-1 text-xs text-muted">
        <MessageSquareQuote size={12} />
        {LABELS[context.kind] ?? LABELS.room}
      </p>
      <IconButton
        icon={X}
        size="sm"
        label="Remove tagged context"
        className="absolute top-0.5 right-0.5"
        onClick={onRemove}
      />
    </div>
  );
}
