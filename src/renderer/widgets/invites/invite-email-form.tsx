import { useState } from 'react';
import type { InviteEmailResult } from '../../../common/workspaces';
import { Button } from '../../kit/button';
import { Input } from '../../kit/input';
import { StatusLine } from '../../kit/settings/status-line';
import { useAction } from '../../lib/use-action';
import { NO_TEXT, useDraft } from '../../state/drafts';
import { DraftNote } from '../drafts/draft-note';
import { splitEmails, summarize } from './invite-emails';

interface Props {
  /** What the people are invited to. */
  place: string;
  onSend: (emails: string[]) => Promise<InviteEmailResult>;
  /** Also one that is reported as failed may have arrived. */
  onSent?: () => void;
  compact?: boolean;
}

/** Mails each typed address its own invite; the caller knows to what. No `form`, so that it can stand inside one. */
export function InviteEmailForm({ place, onSend, onSent, compact = false }: Props) {
  const draft = useDraft(`invites:${place}`, NO_TEXT);
  const { text } = draft.value;
  const [notice, setNotice] = useState('');
  const { run, pending, error, setError } = useAction(null, 'Failed to send invites');
  const emails = splitEmails(text);

  const send = () => {
    if (emails.length === 0 || pending) return;
    setNotice('');
    void run(
      () => onSend(emails),
      (result) => {
        const [success, failure] = summarize(result);
        setNotice(success);
        setError(failure);
        // What was typed meanwhile stays, behind those that need another try.
        draft.sent({ text });
        const failed = result.failed.map(({ email }) => email);
        if (failed.length > 0) draft.change((now) => ({ text: [...failed, ...splitEmails(now.text)].join(', ') }));
        onSent?.();
      },
    );
  };

  const height = compact ? 'h-8' : 'h-9';
  return (
    <div className="flex flex-col gap-1.5">
      <DraftNote draft={draft} what="Unsent text" />
      <div className="flex gap-2">
        <Input
          aria-label="Email addresses to invite"
          inputMode="email"
          autoComplete="off"
          spellCheck={false}
          placeholder="name@example.com, other@example.com"
          className={height}
          value={text}
          onChange={(event) => draft.change({ text: event.target.value })}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
            event.preventDefault();
            send();
          }}
        />
        <Button variant="primary" className={height} busy={pending} disabled={emails.length === 0} onClick={send}>
          {pending ? 'Sending…' : emails.length > 1 ? `Send ${emails.length} invites` : 'Send invite'}
        </Button>
      </div>
      <p className="text-sm text-muted">
        Each person gets their own link that works once. Separate addresses with commas.
      </p>
      <StatusLine notice={notice} />
      <StatusLine error={error} />
    </div>
  );
}
