import { useEffect, useState } from 'react';
import { plainLetters } from '../../../common/names';
import { Input } from '../../kit/input';
import { LoadError } from '../../kit/load-error';
import { Skeleton } from '../../kit/skeleton';
import { UserAvatar } from '../../kit/user-avatar';
import { cn } from '../../lib/cn';
import { useLayer } from '../../lib/layers';
import { Link } from '../../navigation/router';
import { writtenBelow } from '../../state/drafts';
import { LeftBehind } from '../../widgets/drafts/draft-note';
import { draftKey } from '../context/drafts';
import { COLLAPSED_LIMIT, preview, shortList } from '../dms/conversations';
import type { TeamNavValue } from '../spaces/team-nav';
import { NavRow, navRowClass } from './nav-row';
import { PanelSection } from './panel-section';
import { UnreadPill } from './unread-pill';
import { useRoomNavigation } from './use-room-navigation';

const NOTE = 'px-2 py-1 text-sm text-muted';

export function DmSection({ nav }: { nav: TeamNavValue }) {
  const { conversations, totalUnread } = nav.dm;
  /** Null while the search field is hidden. */
  const [query, setQuery] = useState<string | null>(null);
  return (
    <PanelSection
      id="dms"
      title="Direct messages"
      count={conversations.length}
      hint="Across all teams in this workspace"
      addLabel="Find someone"
      onAdd={conversations.length > 0 ? () => setQuery(query === null ? '' : null) : undefined}
      badge={<UnreadPill unread={{ count: totalUnread, mentions: 0 }} />}
    >
      {conversations.length > 0 ? (
        <Conversations nav={nav} query={query} onQuery={setQuery} />
      ) : (
        <NoConversations nav={nav} />
      )}
      {nav.dm.loaded && !nav.dm.inboxError && <LeftMessages key={nav.dmOrgId} nav={nav} />}
    </PanelSection>
  );
}

function NoConversations({ nav: { dm, dmOrgId } }: { nav: TeamNavValue }) {
  if (!dmOrgId)
    return <p className={NOTE}>Direct messages work in team workspaces. Switch workspace to message teammates.</p>;
  if (dm.inboxError) return <LoadError message={dm.inboxError} onRetry={dm.reload} />;
  if (!dm.loaded) return [0, 1, 2].map((row) => <Skeleton key={row} className="mx-2 my-1 h-6" />);
  return (
    <Link
      href={`/org/${encodeURIComponent(dmOrgId)}/settings`}
      className={cn(NOTE, 'rounded-md text-accent-text hover:underline')}
    >
      Invite teammates to start messaging
    </Link>
  );
}

/** What the person wrote to people who have left the team since. */
function LeftMessages({ nav: { dm, dmOrgId, userId = '' } }: Pick<Props, 'nav'>) {
  const key = draftKey(userId, dmOrgId ?? '', 'dm:');
  // One that is discarded keeps its place for "Undo".
  const [listed, setListed] = useState<string[]>([]);
  const hasLeft = (peerId: string) =>
    peerId !== dm.openPeerId && !dm.conversations.some((peer) => peer.userId === peerId);
  const found = writtenBelow(key)
    .map((at) => at.slice(key.length))
    .filter((peerId) => hasLeft(peerId) && !listed.includes(peerId));
  if (found.length > 0) setListed([...listed, ...found]);
  return listed.filter(hasLeft).map((peerId) => (
    <div key={peerId} className="px-2">
      <p className="mt-2 text-sm text-muted">To somebody who has left this workspace:</p>
      <LeftBehind place={`room:${dmOrgId}:dm:${peerId}`} className="mt-1" />
    </div>
  ));
}

interface Props {
  nav: TeamNavValue;
  query: string | null;
  onQuery: (query: string | null) => void;
}

function Conversations({ nav: { dm, userId = '' }, query, onQuery }: Props) {
  const { conversations, openPeerId } = dm;
  const { openDm } = useRoomNavigation();
  const [showsAll, setShowsAll] = useState(false);
  useLayer(query !== null, () => onQuery(null));
  // Folded away with the section, the field would need two presses to come back.
  useEffect(() => () => onQuery(null), [onQuery]);

  const wanted = plainLetters(query?.trim() ?? '');
  const matches = conversations.filter(({ name, email }) =>
    [name, email].some((text) => plainLetters(text).includes(wanted)),
  );
  const shown = wanted || showsAll ? matches : shortList(matches, openPeerId);
  const hidden = matches.length - shown.length;
  const openFirst = () => {
    if (!matches[0]) return;
    onQuery(null);
    openDm(matches[0].userId);
  };
  return (
    <>
      {query !== null && (
        <Input
          autoFocus
          aria-label="Find a teammate"
          placeholder="Find a teammate"
          value={query}
          onChange={(event) => onQuery(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
            // The key must not reach the conversation's own field, which takes the focus.
            event.preventDefault();
            openFirst();
          }}
          className="mb-1"
        />
      )}
      {shown.map((peer) => {
        const { name, avatarUrl, unread } = peer;
        const isOpen = peer.userId === openPeerId;
        const last = preview(peer, userId).slice(0, 120);
        return (
          <NavRow
            key={peer.userId}
            label={name}
            title={last ? `${name} — ${last}` : name}
            active={isOpen}
            onSelect={() => openDm(peer.userId)}
            className="h-9"
          >
            <UserAvatar
              name={name}
              seed={peer.userId}
              avatarUrl={avatarUrl}
              size={24}
              className="pointer-events-none"
            />
            <span className={cn('min-w-0 flex-1 truncate', !isOpen && unread > 0 && 'font-semibold text-ink')}>
              {name}
            </span>
            <UnreadPill unread={{ count: unread, mentions: 0 }} hidden={isOpen} />
          </NavRow>
        );
      })}
      {matches.length === 0 && <p className={cn(NOTE, 'wrap-anywhere')}>No one matches “{query?.trim()}”.</p>}
      {(hidden > 0 || (showsAll && !wanted && matches.length > COLLAPSED_LIMIT)) && (
        <button
          type="button"
          onClick={() => setShowsAll(!showsAll)}
          className={navRowClass(false, 'h-7 text-sm text-muted')}
        >
          {showsAll ? 'Show less' : `Show ${hidden} more`}
        </button>
      )}
    </>
  );
}
