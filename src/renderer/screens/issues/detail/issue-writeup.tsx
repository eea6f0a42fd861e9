import type { Issue } from '../../../../common/issues';
import { AttachmentList, issueViewerFile } from '../../../content/files/attachments';
import { Button } from '../../../kit/button';
import { Panel } from '../../../kit/panel';
import { SectionHeader } from '../../../kit/section-header';
import { Textarea } from '../../../kit/textarea';
import type { RecordDraft } from '../../../state/record-form';
import { DraftNote } from '../../../widgets/drafts/draft-note';
import { IssueText } from './issue-text';

interface Props {
  issue: Issue;
  draft: RecordDraft<{ writeupMd: string }>;
  isEditing: boolean;
  busy: boolean;
  onOpenChange: (isOpen: boolean) => void;
  onSave: () => void;
}

/** That is where a question waits for its answer. */
function focusAtEnd(field: HTMLTextAreaElement | null): void {
  field?.setSelectionRange(field.value.length, field.value.length);
  field?.focus();
}

export function IssueWriteup({
  issue: { id, writeupMd, writeupFiles = [], status, sharedOnly },
  draft,
  isEditing,
  busy,
  onOpenChange,
  onSave,
}: Props) {
  const toggle = (isEditing || writeupMd) && (
    <Button size="sm" variant="ghost" onClick={() => onOpenChange(!isEditing)}>
      {isEditing ? 'Cancel' : 'Edit'}
    </Button>
  );
  return (
    <section aria-label="Writeup">
      <SectionHeader title="Writeup" actions={toggle} />
      {status === 'needs_input' && !draft.isOvertaken && (
        <p className="mb-2 text-sm text-warning-text">Write your answer below the question, then press Retry.</p>
      )}
      <DraftNote draft={draft} saved={writeupMd} className="mb-2" />
      {isEditing ? (
        <>
          <Textarea
            ref={focusAtEnd}
            rows={12}
            aria-label="Writeup text"
            className="block font-mono text-sm"
            value={draft.value.writeupMd}
            onChange={(event) => draft.change({ writeupMd: event.target.value })}
          />
          <Button className="mt-2" disabled={busy || draft.isOvertaken} onClick={onSave}>
            Save writeup
          </Button>
        </>
      ) : writeupMd ? (
        <Panel className="flex flex-col gap-3 px-4 py-3.5">
          <IssueText byAgent text={writeupMd} />
          <AttachmentList files={writeupFiles.map((file) => issueViewerFile(id, file))} />
        </Panel>
      ) : (
        <p className="text-muted">
          {status === 'running' || status === 'queued'
            ? 'The agent will save markdown here after the PR — not in the repo.'
            : 'No writeup yet.'}
        </p>
      )}
      {sharedOnly && <p className="mt-2 text-sm text-muted">{sharedOnly}</p>}
    </section>
  );
}
