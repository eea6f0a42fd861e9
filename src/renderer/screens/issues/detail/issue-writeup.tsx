import type { Issue } from '../../../../common/issues';
import { AttachmentList, issueViewerFile } from '../../../content/files/attachments';
import { Button } from '../../../kit/button';
import { Panel } from '../../../kit/panel';
import { SectionHeader } from '../../../kit/section-header';
import { Textarea } from '../../../kit/textarea';
import { IssueText } from './issue-text';

interface Props {
  issue: Issue;
  /** Null while the editor is closed. */
  draft: string | null;
  busy: boolean;
  onDraftChange: (draft: string | null) => void;
  onSave: (writeupMd: string) => void;
}

/** That is where a question waits for its answer. */
function focusAtEnd(field: HTMLTextAreaElement | null): void {
  field?.setSelectionRange(field.value.length, field.value.length);
  field?.focus();
}

export function IssueWriteup({
  issue: { id, writeupMd, writeupFiles = [], status },
  draft,
  busy,
  onDraftChange,
  onSave,
}: Props) {
  const isEditing = draft !== null;
  const toggle = (isEditing || writeupMd) && (
    <Button size="sm" variant="ghost" className="-my-1" onClick={() => onDraftChange(isEditing ? null : writeupMd!)}>
      {isEditing ? 'Cancel' : 'Edit'}
    </Button>
  );
  return (
    <section aria-label="Writeup">
      <SectionHeader title="Writeup" actions={toggle} />
      {isEditing ? (
        <>
          <Textarea
            ref={focusAtEnd}
            rows={12}
            aria-label="Writeup text"
            className="block font-mono text-sm"
            value={draft}
            onChange={(event) => onDraftChange(event.target.value)}
          />
          <Button className="mt-2" disabled={busy} onClick={() => onSave(draft)}>
            Save writeup
          </Button>
        </>
      ) : writeupMd ? (
        <Panel className="flex flex-col gap-3 px-4 py-3.5">
          <IssueText text={writeupMd} />
          <AttachmentList files={writeupFiles.map((file) => issueViewerFile(id, file))} />
        </Panel>
      ) : (
        <p className="text-muted">
          {status === 'running' || status === 'queued'
            ? 'The agent will save markdown here after the PR — not in the repo.'
            : 'No writeup yet.'}
        </p>
      )}
    </section>
  );
}
