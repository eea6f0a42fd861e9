import { useId } from 'react';
import { providerName } from '../../../../common/integration-catalog';
import type { IntegrationConnection, IntegrationPolicy } from '../../../../common/integrations';
import { requestLease } from '../../../api/integrations';
import { Button } from '../../../kit/button';
import { Dialog } from '../../../kit/dialog';
import { Input } from '../../../kit/input';
import { StatusLine } from '../../../kit/settings/status-line';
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
  const draft = useDraft(`access:${connection.id}`, NO_REQUEST);
  const { reason, roomId } = draft.value;
  const { run, error } = useAction(isOpen ? connection.id : null, 'Failed');

  const send = () =>
    run(
      async () => {
        await requestLease(orgId, { connectionId: connection.id, reason, roomId });
        draft.discard();
      },
      () => {
        onClose();
        onSent();
      },
    );

  return (
    <Dialog
      open={isOpen}
      onClose={onClose}
      title={`Request ${connection.userName || 'teammate'}'s ${providerName(connection.provider)}`}
      description={`They'll get an in-app request${policy?.leaseSlackNotify ? ' and a Slack ping' : ''}. Access lasts ${policy?.leaseTtlMinutes ?? 60} minutes once approved.`}
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button variant="primary" type="submit" form={formId}>
            Send request
          </Button>
        </>
      }
    >
      <form
        id={formId}
        className="flex flex-col gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          void send();
        }}
      >
        <DraftNote draft={draft} what="Unsent text" />
        <Input
          aria-label="Reason"
          placeholder="Why? e.g. file the incident follow-up in Linear"
          value={reason}
          onChange={(event) => draft.change({ reason: event.target.value })}
        />
        <Input
          aria-label="Room id"
          placeholder="Limit to room id (optional)"
          value={roomId}
          onChange={(event) => draft.change({ roomId: event.target.value })}
        />
        <StatusLine error={error} />
      </form>
    </Dialog>
  );
}
