import { Search } from 'lucide-react';
import { useId, useState } from 'react';
import { plainLetters } from '../../../common/names';
import { fetchOrgMembers } from '../../api/orgs';
import { Checkbox } from '../../kit/checkbox';
import { LoadError } from '../../kit/load-error';
import { LongList } from '../../kit/long-list';
import { Spinner } from '../../kit/spinner';
import { UserAvatar } from '../../kit/user-avatar';
import { useResource } from '../../lib/resource';

const ROW_HEIGHT = 44;

interface Props {
  orgId: string;
  selected: string[];
  onChange: (userIds: string[]) => void;
}

/** Owners and admins aren't listed: they always have access. */
export function MemberPicker({ orgId, selected, onChange }: Props) {
  const { data, error, reload } = useResource(orgId, fetchOrgMembers);
  const [search, setSearch] = useState('');
  const id = useId();
  if (error) return <LoadError message={error} onRetry={reload} />;
  if (!data) return <Spinner>Loading people…</Spinner>;

  const members = data.filter(({ role }) => role === 'member');
  const wanted = plainLetters(search.trim());
  const shown = members.filter(({ name, email }) => [name, email].some((text) => plainLetters(text).includes(wanted)));

  return (
    <div className="overflow-hidden rounded-md border border-line bg-page has-[[type=search]:focus]:border-accent">
      <div className="flex h-8 items-center gap-2 border-b border-line px-2.5">
        <Search size={14} className="shrink-0 text-muted" />
        <input
          type="search"
          aria-label="Search people"
          placeholder="Search people…"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
          className="min-w-0 flex-1 text-ui"
        />
        <span className="text-xs text-muted tabular-nums">{selected.length} selected</span>
      </div>
      {shown.length === 0 && (
        <p className="px-2.5 py-3 text-sm text-muted">
          {members.length > 0 ? 'No matches' : 'No members yet — admins always have access.'}
        </p>
      )}
      <LongList
        count={shown.length}
        rowHeight={() => ROW_HEIGHT}
        rowKey={(at) => shown[at]!.userId}
        className="max-h-50"
      >
        {(at) => {
          const { userId, name, email, avatarUrl } = shown[at]!;
          return (
            <label htmlFor={id + userId} className="flex h-full items-center gap-2.5 px-2.5 hover:bg-control/50">
              <UserAvatar name={name || email} seed={userId} avatarUrl={avatarUrl} size={24} />
              <span className="flex min-w-0 flex-1 flex-col">
                <span className="truncate text-ui">{name || email}</span>
                <span className="truncate text-xs text-muted">{email}</span>
              </span>
              <Checkbox
                id={id + userId}
                checked={selected.includes(userId)}
                onChange={(on) => onChange(on ? [...selected, userId] : selected.filter((other) => other !== userId))}
              />
            </label>
          );
        }}
      </LongList>
    </div>
  );
}
