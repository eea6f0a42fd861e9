import { Check, LoaderCircle, TriangleAlert } from 'lucide-react';
import type { ActionDraft } from '../../../../common/chat';
import { Button } from '../../../kit/button';
import { cn } from '../../../lib/cn';
import { ProviderLogo } from '../../../widgets/logos/provider-logo';
import { DraftFieldEditor, FieldRow } from './draft-field';
import { type DraftEdits, draftFields, draftFieldText, isActionDraftOpen, isSocialKind } from './draft-fields';

const KIND_LABELS = new Map(
  Object.entries({ email: 'Mail', reddit: 'Reddit', linkedin: 'LinkedIn', x: 'X', message: 'Message' }),
);

interface Props {
  draft: ActionDraft;
  edits: DraftEdits;
  onEdit: (field: string, text: string) => void;
  onSend: () => void;
  onDiscard: () => void;
  /** Without it the draft can't even be discarded. */
  mayDecide: boolean;
  /** Why this person can't change and send it, where that is so. */
  whyNotSend?: string;
  busy: boolean;
  error: string;
}

/** What an agent has prepared for the outside, for a person to read, change and send. */
export function ActionDraftCard({
  draft,
  edits,
  onEdit,
  onSend,
  onDiscard,
  mayDecide,
  whyNotSend,
  busy,
  error,
}: Props) {
  const { kind, provider, title, args, status, fromLabel, route } = draft;
  const isOpen = isActionDraftOpen(status);
  const label = KIND_LABELS.get(kind) ?? provider.charAt(0).toUpperCase() + provider.slice(1);
  // A closed card shows what was decided on, which may be somebody else's version.
  const textOf = (field: string) => (isOpen ? edits.get(field) : undefined) ?? draftFieldText(args[field]);
  return (
    <section
      aria-label={`${label}: ${title}`}
      className={cn(
        'divide-y divide-line overflow-hidden rounded-lg border bg-surface',
        status === 'failed' ? 'border-danger-line' : 'border-line',
        status === 'discarded' && 'dimmed',
      )}
    >
      <div className="flex items-center gap-2 px-3.5 py-2.5">
        <ProviderLogo id={provider} size={20} />
        <span className="shrink-0 text-sm text-muted">{label}</span>
        <span title={title} className="truncate font-semibold text-ink">
          {title}
        </span>
      </div>
      {kind === 'email' && fromLabel && (
        <FieldRow label="From">
          <span className="text-secondary">{fromLabel}</span>
        </FieldRow>
      )}
      {route && (
        <FieldRow label="Through">
          <span className="wrap-anywhere text-secondary">{`${route.connector}, ${route.account}`}</span>
        </FieldRow>
      )}
      {draftFields(draft).map((field) => (
        <DraftFieldEditor
          key={field.key}
          field={field}
          value={textOf(field.key)}
          onChange={(text) => onEdit(field.key, text)}
          locked={!isOpen || busy || whyNotSend !== undefined}
        />
      ))}
      {error && (
        <p role="alert" className="px-3.5 py-2 text-sm wrap-anywhere text-danger-text">
          {error}
        </p>
      )}
      <div className="flex min-h-11 flex-wrap items-center justify-end gap-1.5 py-2 pr-2 pl-3.5">
        <StatusNote draft={draft} waiting={(mayDecide && whyNotSend) || 'Needs approval'} />
        {isOpen && (
          <div className="flex gap-1.5">
            <Button size="sm" variant="ghost" disabled={busy || !mayDecide} onClick={onDiscard}>
              Discard
            </Button>
            {/* A disabled button gets no pointer events, so the tooltip is its wrapper's. */}
            {!draft.isVoid && (
              <span className="flex" title={whyNotSend}>
                <Button
                  size="sm"
                  variant={status === 'failed' ? 'secondary' : 'primary'}
                  className="px-3"
                  busy={busy}
                  disabled={whyNotSend !== undefined}
                  onClick={onSend}
                >
                  {status === 'failed' ? 'Retry' : isSocialKind(kind) ? 'Post' : 'Send'}
                </Button>
              </span>
            )}
          </div>
        )}
      </div>
    </section>
  );
}

function noteOf({ status, decidedByName, error, isVoid }: ActionDraft, waiting: string) {
  const by = decidedByName ? ` by ${decidedByName}` : '';
  switch (status) {
    case 'sending':
      return { icon: LoaderCircle, text: 'Sending…', look: 'text-muted [&>svg]:animate-spin' };
    case 'sent':
      return { icon: Check, text: `Sent${by}`, look: 'text-success-text' };
    case 'discarded':
      return { text: `Discarded${by}`, look: 'text-secondary' };
    case 'failed':
      // Nobody has tried to send one that can't be sent any more.
      return {
        icon: TriangleAlert,
        text: isVoid && error ? error : `Failed: ${error || 'unknown error'}`,
        look: 'text-danger-text',
      };
    default:
      return { text: waiting, look: 'text-warning-text' };
  }
}

function StatusNote({ draft, waiting }: { draft: ActionDraft; waiting: string }) {
  const { icon: Icon, text, look } = noteOf(draft, waiting);
  return (
    <span
      role="status"
      title={draft.error}
      className={cn('flex min-w-0 flex-[1_1_8rem] items-center gap-1.5 text-sm', look)}
    >
      {Icon && <Icon size={14} className="shrink-0" />}
      {/* Nothing else says why it can't be sent, or that it may have arrived. */}
      <span className={draft.status === 'failed' ? 'min-w-0 py-1 wrap-anywhere' : 'truncate'}>{text}</span>
    </span>
  );
}
