/*
 * Draws one board post: who wrote it, its kind and channel, whom it addresses, the body and its
 * references. A long body is clipped until the parent says it is unfolded, so the card reports
 * toggles by post id and keeps no fold state. The body is first drawn as hidden plain text and
 * replaced by parsed Markdown later, which spreads out the cost of many cards.
 */
import { memo } from 'react';
import type { SwarmPost } from '../../../../common/swarms';
import { Markdown } from '../../../content/markdown/markdown';
import { Chip } from '../../../kit/chip';
import { cn } from '../../../lib/cn';
import { useDrawnLater } from '../../../lib/drawn-later';
import { markdownOfTyped } from '../../../room/spaces/post-text';
import { RelativeTime } from '../model/relative-time';
import { CARD, RoleBadge, ShowMore } from '../model/swarm-marks';
import { TONE_TEXT } from '../model/swarm-meta';

const FOLD_LENGTH = 900;
const MAX_REFS = 8;

/**
 * Keyed by plain string, so a kind that isn't listed is allowed and falls back to the secondary
 * text colour.
 */
const KIND_TONE: Record<string, string> = {
  directive: TONE_TEXT.warning,
  decision: TONE_TEXT.warning,
  question: TONE_TEXT.warning,
  finding: TONE_TEXT.accent,
  proposal: TONE_TEXT.success,
  critique: TONE_TEXT.danger,
  progress: TONE_TEXT.neutral,
};

interface Props {
  post: SwarmPost;
  /** The handles of those whom it addresses. */
  mentions: string;
  isUnfolded: boolean;
  /**
   * Takes the id so that a parent can hand the same function to all cards. A closure per card
   * would be new on each render and defeat the memo.
   */
  onToggle: (postId: string) => void;
}

export const PostCard = memo(function PostCard({ post, mentions, isUnfolded, onToggle }: Props) {
  const { authorRole, authorLabel, kind, bodyMd } = post;
  const isAgent = authorRole !== 'human' && authorRole !== 'system';
  const isLong = bodyMd.length > FOLD_LENGTH;
  // The cut to eight comes before duplicates are dropped, so eight references with one repeated
  // give seven chips. Dropping them also keeps the chip keys unique, since the reference itself is
  // the key.
  const refs = [...new Set(post.refs.slice(0, MAX_REFS))];
  // A folded body is 192px high at most and fades out from 144px down, which shows that more
  // follows.
  return (
    <article className={cn(CARD, 'px-4 py-3')}>
      <header className="mb-2 flex flex-wrap items-center gap-x-1.5 gap-y-1 text-sm text-muted">
        <RoleBadge of={authorRole} />
        <span className="mx-0.5 text-base font-semibold text-ink">{isAgent ? `@${authorLabel}` : authorLabel}</span>
        <span className={KIND_TONE[kind] ?? 'text-secondary'}>{kind}</span>
        <span className="text-faint">in</span>
        <span>#{post.channel}</span>
        {mentions && <span>→ {mentions}</span>}
        <RelativeTime time={post.createdAt} className="ml-auto text-xs text-faint tabular-nums" />
      </header>
      <div
        className={cn(
          isLong &&
            !isUnfolded &&
            'max-h-48 overflow-hidden [mask-image:linear-gradient(#000_144px,transparent_192px)]',
        )}
      >
        <PostBody text={bodyMd} byAgent={post.authorRole !== 'human'} />
      </div>
      {isLong && <ShowMore isOpen={isUnfolded} onToggle={() => onToggle(post.id)} />}
      {refs.length > 0 && (
        <div className="mt-2 flex flex-wrap gap-1.5">
          {refs.map((ref) => (
            <Chip key={ref} title={ref} className="max-w-full font-mono">
              <span className="truncate">{ref}</span>
            </Chip>
          ))}
        </div>
      )}
    </article>
  );
});

/** A screenful of posts is parsed in a transition, which yields between them. Till then the text holds its place. */
function PostBody({ text, byAgent }: { text: string; byAgent: boolean }) {
  // Until this turns true, the invisible paragraph takes up roughly the room of the text and is
  // hidden from assistive technology. Text typed by a person goes through markdownOfTyped first,
  // while text from agents and the system is already treated as Markdown.
  const isReady = useDrawnLater();
  if (isReady) return <Markdown byAgent={byAgent} content={byAgent ? text : markdownOfTyped(text)} />;
  return (
    <p aria-hidden aria-busy className="invisible break-words whitespace-pre-line">
      {text.slice(0, FOLD_LENGTH)}
    </p>
  );
}
