import { useId } from 'react';
import { providerName } from '../../../../common/integration-catalog';
import type { IntegrationConnection, IntegrationPolicy } from '../../../../common/integrations';
import { requestLease } from '../../../api/integrations';
import { fetchRooms } from '../../../api/rooms';
import { Button } from '../../../kit/button';
import { Choice } from '../../../kit/choice';
import { Dialog } from '../../../kit/dialog';
import { Form } from '../../../kit/form';
import { Input } from '../../../kit/input';
import { LoadError } from '../../../kit/load-error';
import { StatusLine } from '../../../kit/settings/status-line';
import { useResource } from '../../../lib/resource';
import { useAction } from '../../../lib/use-action';
import { useDraft } from '../../../state/drafts';
import { DraftNote } from '../../../widgets/drafts/draft-note';

interface Props {
  orgId: string;
  connection: IntegrationConnection;
  isOpen: boolean;
  policy?: IntegrationPolicy;
  onClose: () => void;
  onSent: () => void;
}

const NO_REQUEST = { reason: '', roomId: '' };

export function RequestDialog({ orgId, connection, isOpen, policy, onClose, onSent }: Props) {
  const formId = useId();
  const draft = useDraft(`access:new:${connection.id}`, NO_REQUEST, { reason: true, roomId: false });
  const { reason, roomId } = draft.value;
  const rooms = useResource(isOpen ? orgId : null, (orgId) => fetchRooms({ orgId, withoutArchived: true }));
  const { run, pending, error } = useAction(isOpen ? connection.id : null, 'Failed');

  const send = () =>
    run(
      async () => {
        await requestLease(orgId, { connectionId: connection.id, reason, roomId });
        draft.saved(draft.value);
      },
      () => {
        onClose();
        onSent();
      },
    );

  const close = () => {
    // The session was chosen for the reason.
    if (!reason.trim()) draft.discard();
    onClose();
  };
  return (
    <Dialog
      open={isOpen}
      onClose={close}
      title={`Request ${connection.userName || 'teammate'}'s ${providerName(connection.provider)}`}
      description={`They'll get an in-app request${policy?.leaseSlackNotify ? ' and a Slack ping' : ''}. Access lasts ${policy?.leaseTtlMinutes ?? 60} minutes once approved.`}
      footer={
        <>
          <Button onClick={close}>Cancel</Button>
          <Button variant="primary" busy={pending} type="submit" form={formId}>
            Send request
          </Button>
        </>
      }
    >
      <Form id={formId} className="flex flex-col gap-2" onSubmit={send}>
        <DraftNote draft={draft} what="Unsent text" />
        <Input
          autoFocus
          aria-label="Reason"
          placeholder="Why? e.g. file the incident follow-up in Linear"
          value={reason}
          onChange={(event) => draft.change({ reason: event.target.value })}
        />
        <Choice
          aria-label="Where it holds"
          value={roomId}
          // One that was chosen before, and isn't listed any more or not yet.
          empty="Only in one session"
          options={[
            ['', 'In any session'],
            ...(rooms.data ?? []).map(({ id, name }) => [id, `Only in “${name}”`] as const),
          ]}
          onChange={(roomId) => draft.change({ roomId })}
        />
        {rooms.error && <LoadError message={rooms.error} onRetry={rooms.reload} />}
        <StatusLine error={error} />
      </Form>
    </Dialog>
  );
}
