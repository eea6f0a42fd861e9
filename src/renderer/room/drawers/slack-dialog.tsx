/*
 * Shows whether a room has a Slack webhook and lets those who manage it save, test or remove one.
 * The status is loaded once for display and then replaced by whatever the server answers to a save
 * or removal. The form holds nothing but the typed address and the state of its actions. After a
 * change it also reloads the room info, which other parts of the room read.
 */
import { useState } from 'react';
import type { SlackWebhookStatus } from '../../../common/api/rooms';
import {
  clearRoomSlackWebhook,
  fetchRoomSlackWebhook,
  setRoomSlackWebhook,
  testRoomSlackWebhook,
} from '../../api/rooms';
import { Button } from '../../kit/button';
import { Dialog } from '../../kit/dialog';
import { InputField } from '../../kit/input-field';
import { LoadError } from '../../kit/load-error';
import { StatusLine } from '../../kit/settings/status-line';
import { useConfirm } from '../../kit/use-confirm';
import { useResource } from '../../lib/resource';
import { useActions } from '../../lib/use-action';
import { useRoomContext } from '../context/room-context';

/** Connects the room to the Slack webhook that gets its review pings. */
export function SlackConnectModal() {
  const { slackOpen, setSlackOpen } = useRoomContext();
  return (
    <Dialog
      open={slackOpen}
      onClose={() => setSlackOpen(false)}
      title="Slack settings"
      description="Room setting for review pings. Paste a Slack Incoming Webhook URL — stored encrypted and used when someone flags this session."
    >
      <SlackSettings />
    </Dialog>
  );
}

function SlackSettings() {
  const { roomId, canManage } = useRoomContext();
  const { data: status, error, reload, update } = useResource(roomId, fetchRoomSlackWebhook);
  // Checked before the status, so a load error takes the place of the form even if a status is at
  // hand.
  if (error) return <LoadError message={error} onRetry={reload} />;
  if (!status) return <p className="animate-late text-ui text-muted">Loading…</p>;
  // The room's own webhook comes first: the server's fallback is mentioned just when the room has
  // none. Without the right to manage, a person still sees the status but gets no form.
  return (
    <div className="flex flex-col gap-4">
      <p className="rounded-md border border-line bg-page px-3 py-2 text-ui text-secondary">
        {status.configured ? (
          <span className="text-success-text">Connected{status.hint && ` · ${status.hint}`}</span>
        ) : status.envFallback ? (
          <>
            No room webhook — using server{' '}
            <code className="rounded-xs bg-control px-1 font-mono text-sm">SLACK_WEBHOOK_URL</code> fallback.
          </>
        ) : (
          'Not connected.'
        )}
      </p>
      {canManage ? (
        <WebhookForm status={status} onChanged={(next) => update(() => next)} />
      ) : (
        <p className="text-ui text-muted">Only the host or a team admin can connect or change the Slack webhook.</p>
      )}
    </div>
  );
}

interface FormProps {
  status: SlackWebhookStatus;
  /**
   * Expects the complete new status, because it replaces the loaded one and isn't merged into it.
   */
  onChanged: (status: SlackWebhookStatus) => void;
}

function WebhookForm({ status: { configured, envFallback }, onChanged }: FormProps) {
  const { roomId, reloadRoomInfo } = useRoomContext();
  // Starts blank even when a webhook is connected. The stored address isn't filled in, and the
  // status above shows at most a hint of it.
  const [address, setAddress] = useState('');
  const { run, pending, error, notice } = useActions<'save' | 'remove' | 'test'>();
  const { ask } = useConfirm();
  // One running action blocks all three, so a test can't overlap with a save or a removal.
  const isBusy = pending.length > 0;
  const canSave = !isBusy && address.trim() !== '';

  // Common end of saving and removing. The reload keeps the Slack row of the notification settings
  // in step, and it isn't awaited, so the action doesn't wait for it.
  const show = (next: SlackWebhookStatus) => {
    onChanged(next);
    void reloadRoomInfo();
  };
  const save = () =>
    run('save', 'Failed to save webhook', async () => {
      // A failed save throws here, before the field is cleared, so the typed address stays for
      // another try. Spaces around a pasted address are cut off.
      show(await setRoomSlackWebhook(roomId, address.trim()));
      setAddress('');
      return 'Webhook saved. Send a test message to confirm delivery.';
    });
  const disconnect = async () => {
    // Asked outside of `run`, so the buttons don't count as busy while the question is open, and a
    // refusal sends nothing.
    if (!(await ask({ title: 'Remove this room’s Slack webhook?', action: 'Remove', danger: true }))) return;
    await run('remove', 'Failed to remove webhook', () => clearRoomSlackWebhook(roomId).then(show));
  };
  // Tests what the server has stored: the typed address isn't sent, so a new one must be saved
  // first. The answer tells whether the room's webhook or the server's fallback was used.
  const test = () =>
    run('test', 'Failed to send test', async () =>
      (await testRoomSlackWebhook(roomId)).used === 'room'
        ? 'Test message sent to this room’s webhook. Check Slack.'
        : 'Test message sent via server SLACK_WEBHOOK_URL. Check Slack.',
    );

  // Enter has to check `canSave` itself, since the disabled button doesn't stop the keyboard. With
  // just the server's fallback, a test is possible but there is nothing to disconnect: the buttons
  // are "Send test" and "Connect". With a room webhook, "Disconnect" joins them and "Connect"
  // becomes "Replace".
  return (
    <>
      <InputField
        label="Incoming webhook URL"
        autoFocus
        type="password"
        autoComplete="off"
        placeholder="https://hooks.slack.com/services/…"
        value={address}
        onChange={setAddress}
        onKeyDown={(event) => event.key === 'Enter' && canSave && save()}
      />
      <div className="flex justify-end gap-2">
        {(configured || envFallback) && (
          <Button busy={pending.includes('test')} disabled={isBusy} onClick={test}>
            {pending.includes('test') ? 'Testing…' : 'Send test'}
          </Button>
        )}
        {configured && (
          <Button variant="danger" disabled={isBusy} onClick={disconnect}>
            Disconnect
          </Button>
        )}
        <Button variant="primary" busy={pending.includes('save')} disabled={!canSave} onClick={save}>
          {pending.includes('save') ? 'Saving…' : configured ? 'Replace' : 'Connect'}
        </Button>
      </div>
      <StatusLine error={error} notice={notice} />
    </>
  );
}
