import { useEffect, useRef, useState } from 'react';
import type { InviteLink } from '../../../common/api/rooms';
import { createInviteLink, listInviteLinks, revokeInviteLink, sendInviteEmails } from '../../api/invites';
import { Button } from '../../kit/button';
import { Dialog } from '../../kit/dialog';
import { Input } from '../../kit/input';
import { LoadError } from '../../kit/load-error';
import { RadioCards } from '../../kit/radio-cards';
import { StatusLine } from '../../kit/settings/status-line';
import { useConfirm } from '../../kit/use-confirm';
import { cn } from '../../lib/cn';
import { useResource } from '../../lib/resource';
import { useActions } from '../../lib/use-action';
import { InviteEmailForm } from '../../widgets/invites/invite-email-form';
import { type InviteMethod, InviteMethodToggle } from '../../widgets/invites/invite-method-toggle';
import { LocalLinkNote } from '../../widgets/invites/local-link-note';
import { useMailEnabled } from '../../widgets/invites/use-mail-enabled';
import { useRoomContext } from '../context/room-context';
import { roomRoleDescription, roomRoleLabel } from '../context/room-roles';
import { formatWhen, inviteUrl } from '../header/invite-link';
import { useCopyLink } from './use-copy-link';

const ROLES = [
  { value: 'viewer', label: 'Viewer', description: 'Watch only' },
  { value: 'editor', label: 'Editor', description: 'Can plove' },
] as const;

const CREATING = 'new';

/** The room's join links. It keeps its list and what was chosen from the first opening on. */
export function InvitePanel() {
  const { inviteOpen } = useRoomContext();
  const [wasOpen, setWasOpen] = useState(false);
  if (inviteOpen && !wasOpen) setWasOpen(true);
  return wasOpen && <InviteDialog />;
}

function InviteDialog() {
  const { roomId, canManage, inviteOpen, setInviteOpen } = useRoomContext();
  const links = useResource(roomId, listInviteLinks);
  const { run, pending, error, setError } = useActions();
  const isCreating = pending.includes(CREATING);
  const { ask } = useConfirm();
  const { copiedLink, copy } = useCopyLink(ask, 'Copy this invite link:');
  const mailEnabled = useMailEnabled();
  const [role, setRole] = useState<InviteLink['role']>('viewer');
  const [method, setMethod] = useState<InviteMethod>('link');
  const [maxUsesText, setMaxUsesText] = useState('');
  const maxUsesField = useRef<HTMLInputElement>(null);

  const { reload } = links;
  const wasClosed = useRef(false);
  useEffect(() => {
    if (inviteOpen && wasClosed.current) void reload();
    wasClosed.current = !inviteOpen;
    setError('');
  }, [inviteOpen, reload, setError]);

  function create(): void {
    const maxUses = maxUsesText.trim() ? Number(maxUsesText) : null;
    // A number field reads as empty while it holds no number, which would make a link without any limit.
    const isValid = !maxUsesField.current?.validity.badInput && (maxUses === null || maxUses >= 1);
    const request = async () => {
      if (!isValid) throw new Error('Max uses must be a positive number');
      const { code } = await createInviteLink(roomId, { maxUses, role });
      setMaxUsesText('');
      await reload();
      await copy(inviteUrl(code));
    };
    if (!isCreating) void run(CREATING, 'Failed to create invite', request);
  }

  async function revoke(code: string): Promise<void> {
    const title = 'Revoke this invite link?';
    if (!(await ask({ title, text: 'It will stop working immediately.', action: 'Revoke', danger: true }))) return;
    await run(
      code,
      'Failed to revoke invite',
      () => revokeInviteLink(code),
      () => links.update((all) => all?.filter((link) => link.code !== code) ?? null),
    );
  }

  return (
    <Dialog
      open={inviteOpen}
      onClose={() => setInviteOpen(false)}
      label="Invite management"
      title="Invites"
      description={
        canManage ? 'Share a link, or email someone their own invite.' : 'Active invite links for this session.'
      }
      className="w-[min(560px,calc(100vw-32px))]"
    >
      <div className="flex flex-col gap-3">
        {canManage && (
          <div className="flex flex-col gap-2.5 border-b border-line pb-4">
            <RadioCards label="Role" options={ROLES} value={role} onChange={setRole} />
            <p className="text-sm text-muted">{roomRoleDescription(role)}</p>
            <InviteMethodToggle value={method} onChange={setMethod} mailEnabled={mailEnabled} />
            {method === 'email' ? (
              <InviteEmailForm
                place={roomId}
                compact
                onSend={(emails) => sendInviteEmails(roomId, { emails, role })}
                onSent={reload}
              />
            ) : (
              <div className="flex gap-2">
                <Input
                  ref={maxUsesField}
                  type="number"
                  min={1}
                  aria-label="Max uses"
                  placeholder="Max uses (optional)"
                  value={maxUsesText}
                  onChange={(event) => setMaxUsesText(event.target.value)}
                  onKeyDown={({ key, nativeEvent }) => key === 'Enter' && !nativeEvent.isComposing && create()}
                />
                <Button variant="primary" busy={isCreating} onClick={create}>
                  {isCreating ? 'Creating…' : 'New link'}
                </Button>
              </div>
            )}
          </div>
        )}
        <LocalLinkNote />
        <StatusLine error={error} />
        {links.error && <LoadError message={links.error} onRetry={reload} />}
        {!links.error && !links.data?.length && (
          <p className="py-3 text-ui text-muted">
            {links.loading ? 'Loading…' : 'No invite links yet. Create one to share this session.'}
          </p>
        )}
        <ul aria-label="Invite links" className="divide-y divide-line empty:hidden">
          {links.data?.map((link) => (
            <LinkRow
              key={link.code}
              link={link}
              isCopied={copiedLink === inviteUrl(link.code)}
              isRevoking={pending.includes(link.code)}
              onCopy={() => copy(inviteUrl(link.code))}
              onRevoke={canManage ? () => revoke(link.code) : undefined}
            />
          ))}
        </ul>
      </div>
    </Dialog>
  );
}

interface RowProps {
  link: InviteLink;
  isCopied: boolean;
  isRevoking: boolean;
  onCopy: () => void;
  onRevoke?: () => void;
}

function LinkRow({ link, isCopied, isRevoking, onCopy, onRevoke }: RowProps) {
  const { code, role, maxUses, useCount, createdAt, expiresAt } = link;
  const isUsedUp = (maxUses !== null && useCount >= maxUses) || (expiresAt !== null && expiresAt <= Date.now());
  const facts = [
    roomRoleLabel(role === 'editor' ? role : 'viewer'),
    formatWhen(createdAt),
    `${useCount}${maxUses === null ? '' : `/${maxUses}`} uses`,
    expiresAt !== null && `expires ${formatWhen(expiresAt)}`,
    isUsedUp && 'expired',
  ];
  return (
    <li className="flex items-center gap-1.5 py-2">
      <div className="min-w-0 flex-1">
        <p className={cn('truncate font-mono text-sm', isUsedUp ? 'text-faint' : 'text-ink')}>{code}</p>
        <p className="text-xs text-muted tabular-nums">{facts.filter(Boolean).join(' · ')}</p>
      </div>
      <Button size="sm" className="w-15" disabled={isUsedUp} onClick={onCopy}>
        {isCopied ? 'Copied' : 'Copy'}
      </Button>
      <Button size="sm" variant="danger" className="w-15" disabled={!onRevoke || isRevoking} onClick={onRevoke}>
        {isRevoking ? '…' : 'Revoke'}
      </Button>
    </li>
  );
}
