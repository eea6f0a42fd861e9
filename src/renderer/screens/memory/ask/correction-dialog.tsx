import { Button } from '../../../kit/button';
import { Dialog } from '../../../kit/dialog';
import { StatusLine } from '../../../kit/settings/status-line';
import { Textarea } from '../../../kit/textarea';
import { useAction } from '../../../lib/use-action';
import { NO_TEXT, useDraft } from '../../../state/drafts';
import { DraftNote } from '../../../widgets/drafts/draft-note';

interface Props {
  messageId: string;
  onSave: (correction: string) => Promise<void>;
  onClose: () => void;
}

/** Only its buttons close it. */
export function CorrectionDialog({ messageId, onSave, onClose }: Props) {
  const draft = useDraft(`correction:${messageId}`, NO_TEXT);
  const saving = useAction(null, "Couldn't save the correction");
  const correction = draft.value.text.trim();
  return (
    <Dialog
      open
      title="Correct this answer"
      description="What should Ardix have said? This becomes a memory proposal for the team brain."
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            variant="primary"
            disabled={!correction}
            busy={saving.pending}
            onClick={() =>
              saving.run(async () => {
                await onSave(correction);
                draft.saved(draft.value);
              }, onClose)
            }
          >
            Save correction
          </Button>
        </>
      }
    >
      <DraftNote draft={draft} className="mb-1.5" />
      <Textarea
        autoFocus
        aria-label="Correction"
        placeholder="The pricing decision was X, not Y…"
        value={draft.value.text}
        onChange={(event) => draft.change({ text: event.target.value })}
      />
      <StatusLine error={saving.error} className="mt-1" />
    </Dialog>
  );
}
