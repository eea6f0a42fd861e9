import { useState } from 'react';
import { Button } from '../../../kit/button';
import { Dialog } from '../../../kit/dialog';
import { StatusLine } from '../../../kit/settings/status-line';
import { Textarea } from '../../../kit/textarea';
import { useAction } from '../../../lib/use-action';

interface Props {
  onSave: (correction: string) => Promise<void>;
  onClose: () => void;
}

/** Only its buttons close it, so no stray click loses what was written. */
export function CorrectionDialog({ onSave, onClose }: Props) {
  const [text, setText] = useState('');
  const saving = useAction(null, "Couldn't save the correction");
  const correction = text.trim();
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
            onClick={() => saving.run(() => onSave(correction), onClose)}
          >
            Save correction
          </Button>
        </>
      }
    >
      <Textarea
        autoFocus
        aria-label="Correction"
        placeholder="The pricing decision was X, not Y…"
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <StatusLine error={saving.error} className="mt-1" />
    </Dialog>
  );
}
