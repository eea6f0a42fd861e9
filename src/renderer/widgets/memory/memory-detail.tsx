import { ExternalLink, LoaderCircle } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { MemoryItem, SimilarMemoryHit } from '../../../common/memory';
import { withoutMarkdownSigns } from '../../../common/notification-preview';
import { getMemory, memoryReceipts, similarMemories } from '../../api/memories';
import { Markdown } from '../../content/markdown/markdown';
import { Badge } from '../../kit/badge';
import { Banner } from '../../kit/banner';
import { Button } from '../../kit/button';
import { Checkbox } from '../../kit/checkbox';
import { Label } from '../../kit/label';
import { LoadError } from '../../kit/load-error';
import { type RadioCard, RadioCards } from '../../kit/radio-cards';
import { Sheet } from '../../kit/sheet';
import { Skeleton } from '../../kit/skeleton';
import { counted } from '../../lib/counted';
import { useResource } from '../../lib/resource';
import { timeAgo } from '../../lib/time-ago';
import { useOpening } from '../../lib/use-opening';
import { Link } from '../../navigation/router';
import { LeftBehind } from '../drafts/draft-note';
import { KindBadge, PinnedBadge, ScopeBadge, StatusPill } from './memory-badges';
import { isWebAddress, placeLink, runKindLabel, textBelow } from './memory-labels';
import type { ReadProposal } from './use-memory-actions';

const MAX_RECEIPTS = 12;
const LINK = 'break-all text-left text-ui text-accent-text hover:underline';

/** A memory, or one of the wordings of a proposal. */
type Wording = Pick<MemoryItem, 'id' | 'title'> & Partial<MemoryItem>;

type Accept = (proposal: ReadProposal, replaced?: SimilarMemoryHit) => Promise<boolean>;

interface Props {
  orgId: string;
  /** Open while there is one. */
  memoryId: string | null;
  onClose: () => void;
  /** A link inside leads to another memory. */
  onOpen: (id: string) => void;
  /** Without it a proposal can only be read. Answers whether it was changed meanwhile, and so not accepted. */
  onAccept?: Accept;
  /** Whether the person is an owner or admin, who alone accept what is for everybody. */
  canManage?: boolean;
}

const isForEverybody = ({ scope }: MemoryItem) => scope === 'shared' || scope === 'repo';

/** All of one memory: its text, what it would replace, where it came from and which runs received it. */
export function MemoryDetail(props: Props) {
  const { shown, key } = useOpening(props.memoryId);
  return shown && <Drawer key={`${key} ${props.orgId}`} id={shown} {...props} />;
}

function Drawer({ id, orgId, memoryId, onClose, onOpen, onAccept, canManage }: Props & { id: string }) {
  const { data: memory, error, reload } = useResource(id, () => getMemory(orgId, id));
  const [changedId, setChangedId] = useState<string>();
  const [chosenId, choose] = useState<string | null>(null);
  const [archivesRest, setArchivesRest] = useState(true);
  const isForAdmins = onAccept && !canManage && memory?.status === 'proposed' && isForEverybody(memory);
  const accept: Accept = async (proposal, replaced) => {
    const isChanged = await onAccept!(proposal, replaced);
    if (isChanged) {
      await reload();
      setChangedId(id);
      // Whoever picks again reads again.
      choose(null);
    }
    return isChanged;
  };
  const mayAccept = onAccept && !isForAdmins;
  // All of them where there are several: the person picks the one that is shown in full.
  const wordings: Wording[] = memory?.wordings?.length ? [memory, ...memory.wordings] : [];
  const shown = wordings.length === 0 ? memory : wordings.find((wording) => wording.id === chosenId);
  const rest = wordings.filter((wording) => wording !== shown);
  return (
    <Sheet
      open={memoryId !== null}
      onClose={onClose}
      label={memory?.title ?? 'Memory'}
      className="w-[min(520px,calc(100vw-32px))]"
      title={memory ? <Heading memory={memory} /> : <Skeleton className="h-18" />}
      description={
        memory && (
          <span className="text-xs break-words">
            {wordings.length > 0 ? counted(wordings.length, 'wording') : writersOf(memory)} · updated{' '}
            {timeAgo(memory.updatedAt)} · {memory.id}
          </span>
        )
      }
    >
      <div className="flex flex-col gap-6">
        {error && <LoadError message={error} onRetry={reload} />}
        {memory && wordings.length === 0 && <Words text={memory} />}
        {wordings.length > 0 && (
          <Section title={mayAccept ? 'Choose the one that holds' : 'Proposed in several wordings'}>
            <RadioCards
              label="Wordings"
              value={chosenId}
              onChange={choose}
              options={wordings.map(wordingCard)}
              className="grid-cols-1"
            />
            {mayAccept && (
              // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is inside
              <label className="flex items-center gap-2 self-start text-ui text-secondary">
                <Checkbox checked={archivesRest} onChange={setArchivesRest} />
                Archive the rest
              </label>
            )}
          </Section>
        )}
        {/* Nobody can edit it any more. */}
        {memory?.status === 'archived' && <LeftBehind place={`memory:${id}`} className="mt-0" />}
        {changedId === id && (
          <Banner tone="warning">
            This, or what it replaces, was changed after you opened it, so it isn’t accepted yet. Read it again.
          </Banner>
        )}
        {memory?.status === 'proposed' && shown && (
          <Similar
            orgId={orgId}
            proposal={{ ...shown, updatedAt: memory.updatedAt, wordings: archivesRest ? rest : [] }}
            onOpen={onOpen}
            onAccept={mayAccept ? accept : undefined}
          />
        )}
        {isForAdmins && <p className="text-ui text-muted">Only owners and admins of the workspace can accept it.</p>}
        {shown && <Origins memory={shown} onOpen={onOpen} />}
        <UsedInRuns orgId={orgId} id={id} />
      </div>
    </Sheet>
  );
}

const writersOf = ({ createdByName, editedByName }: Wording) =>
  `${createdByName || 'Nuvra'}${editedByName ? `, changed by ${editedByName}` : ''}`;

const Words = ({ text }: { text: Wording }) => (
  <>
    <Markdown
      byAgent={text.isByAgent === true || text.source !== 'human'}
      content={textBelow(text.title, text.content || text.preview || '')}
    />
    {text.whyProposed && <p className="text-ui text-muted">{text.whyProposed}</p>}
  </>
);

const wordingCard = (text: Wording): RadioCard<string> => ({
  value: text.id,
  label: (
    <span className="min-w-0 wrap-anywhere">
      {text.title}{' '}
      <span className="text-xs font-normal text-muted">
        {text.createdAt && `${writersOf(text)} · ${timeAgo(text.createdAt)}`}
      </span>
    </span>
  ),
  description: <Words text={text} />,
});

const Heading = ({ memory }: { memory: MemoryItem }) => (
  <>
    <span className="mb-2.5 flex flex-wrap gap-1.5 tracking-normal">
      <KindBadge kind={memory.kind} />
      <ScopeBadge memory={memory} />
      <StatusPill status={memory.status} />
      {/* A proposal can come pinned, and is in every run once it is accepted. */}
      {memory.pinned && <PinnedBadge />}
    </span>
    {memory.title}
  </>
);

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section aria-label={title} className="flex flex-col gap-2">
    <Label>{title}</Label>
    {children}
  </section>
);

type SimilarProps = Pick<Props, 'orgId' | 'onOpen'> & {
  proposal: ReadProposal & Pick<MemoryItem, 'supersedesId'>;
  onAccept?: Accept;
};

function Similar({ orgId, proposal, onOpen, onAccept }: SimilarProps) {
  const { data: hits, error, loading, reload } = useResource(proposal.id, (id) => similarMemories(orgId, id));
  const accept = async (replaced?: SimilarMemoryHit) => {
    if (await onAccept!(proposal, replaced)) await reload();
  };
  return (
    <Section title="Similar active memories">
      {loading && (
        <p className="flex items-center gap-1.5 text-ui text-muted">
          <LoaderCircle size={14} className="animate-spin" />
          Checking for duplicates…
        </p>
      )}
      {error && <LoadError message={error} onRetry={reload} />}
      {hits?.length === 0 && <p className="text-ui text-muted">No close matches — safe to accept as new.</p>}
      {hits?.map((hit) => {
        const { id, title, text, similarity, memoryId } = hit;
        return (
          <div key={id} className="rounded-md border border-line bg-page px-3 py-2.5">
            <div className="flex items-baseline justify-between gap-3">
              <span dir="auto" className="truncate font-medium text-ink">
                {title || 'Supermemory match'}
              </span>
              <span className="shrink-0 text-xs text-muted tabular-nums">
                {memoryId && memoryId === proposal.supersedesId && 'To be replaced · '}
                {Math.round(similarity * 100)}% similar
              </span>
            </div>
            <p className="mt-0.5 line-clamp-3 text-ui break-words text-muted">{withoutMarkdownSigns(text)}</p>
            {memoryId && onAccept && (
              <div className="mt-2 flex gap-1.5">
                <Button size="sm" variant="success" onClick={() => accept(hit)}>
                  Accept & supersede
                </Button>
                <Button size="sm" variant="ghost" onClick={() => onOpen(memoryId)}>
                  Open
                </Button>
              </div>
            )}
          </div>
        );
      })}
      {/* Not before those above it are there, which would push it away under a hand. */}
      {onAccept && !loading && (
        <Button variant="success" className="self-start" onClick={() => accept()}>
          Accept as new memory
        </Button>
      )}
    </Section>
  );
}

function Origins({ memory, onOpen }: { memory: Wording; onOpen: Props['onOpen'] }) {
  const { supersededById, supersedesId, evidenceRefs = [] } = memory;
  const link = (words: string, id: string) => (
    <button type="button" onClick={() => onOpen(id)} className={`${LINK} self-start`}>
      {words} {id}
    </button>
  );
  const evidence = (reference: string) => {
    const id = /^memory:(.+)/.exec(reference)?.[1];
    if (id) return link('Memory', id);
    const place = placeLink(reference);
    if (place) {
      return (
        <Link href={place.href} className={LINK}>
          {place.label}
        </Link>
      );
    }
    if (!isWebAddress(reference)) return <span className="font-mono text-sm break-all text-muted">{reference}</span>;
    return (
      <Link href={reference} className={`${LINK} inline-flex items-center gap-1`}>
        {reference.replace(/^https?:\/\//i, '').slice(0, 60)}
        <ExternalLink size={12} className="shrink-0" />
      </Link>
    );
  };
  return (
    <>
      {(supersededById || supersedesId) && (
        <Section title="Supersede chain">
          {supersededById && link('Replaced by', supersededById)}
          {supersedesId && link('Supersedes', supersedesId)}
        </Section>
      )}
      {evidenceRefs.length > 0 && (
        <Section title="Evidence">
          <ul className="flex flex-col gap-1">
            {[...new Set(evidenceRefs)].map((reference) => (
              <li key={reference}>{evidence(reference)}</li>
            ))}
          </ul>
        </Section>
      )}
    </>
  );
}

function UsedInRuns({ orgId, id }: { orgId: string; id: string }) {
  const { data: receipts, error, loading, reload } = useResource(id, () => memoryReceipts(orgId, id));
  return (
    <Section title="Used in runs">
      {loading && <Skeleton className="h-4.5 w-48" />}
      {error && <LoadError message={error} onRetry={reload} />}
      {receipts?.length === 0 && <p className="text-ui text-muted">Not injected into any run yet.</p>}
      <ul className="divide-y divide-line empty:hidden">
        {receipts?.slice(0, MAX_RECEIPTS).map((receipt) => (
          <li key={receipt.id} className="flex h-8 items-center gap-2 text-ui text-secondary">
            <span className="min-w-0 flex-1 truncate">
              {runKindLabel(receipt)} · {receipt.runRef.slice(0, 14)}
            </span>
            {receipt.stale && <Badge tone="warning">stale</Badge>}
            <span className="text-xs text-faint tabular-nums">{timeAgo(receipt.createdAt)}</span>
          </li>
        ))}
      </ul>
    </Section>
  );
}
