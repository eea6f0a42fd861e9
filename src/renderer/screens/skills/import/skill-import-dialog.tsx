/*
 * Leads an import through two steps inside one form: a source is chosen and previewed, then the
 * preview is edited and committed. `choice` is the switch between them: while it is null the
 * source step shows and submitting asks for a preview, and once it is set the preview step shows
 * and submitting imports. The text and archive of the source stay in `source` during the second
 * step, so Back returns to them. After a commit the new skill goes to `onImported`, and then the
 * dialog asks to be closed.
 */
import { Import } from 'lucide-react';
import { useId, useState } from 'react';
import { ARCHIVE_TOO_LARGE, SKILL_IMPORT_MAX_BYTES } from '../../../../common/skill-files';
import type { Skill, SkillCatalog } from '../../../../common/skills';
import { commitSkillImport, previewGithubSkillImport, previewUploadedSkillImport } from '../../../api/skills';
import { Banner } from '../../../kit/banner';
import { Button } from '../../../kit/button';
import { Dialog } from '../../../kit/dialog';
import { Form } from '../../../kit/form';
import { cn } from '../../../lib/cn';
import { readAsDataUrl } from '../../../lib/read-file';
import { createLoadFor } from '../../../lib/resource';
import { useAction } from '../../../lib/use-action';
import { type ImportChoice, PreviewStep } from './preview-step';
import { type ImportSource, SourceStep } from './source-step';

interface Props {
  open: boolean;
  org: string;
  catalog: SkillCatalog | null;
  onClose: () => void;
  onImported: (skill: Skill) => void;
}

/**
 * Leaves out `mode`, so that spreading it empties the fields and the caller decides the mode.
 */
const NO_SOURCE = { url: '', folder: '', archive: null };

export function SkillImportDialog({ open, org, catalog, onClose, onImported }: Props) {
  const formId = useId();
  const [source, setSource] = useState<ImportSource>({ mode: 'github', ...NO_SOURCE });
  const [choice, setChoice] = useState<ImportChoice | null>(null);
  // Made once by the lazy initialiser, so that all renders share one loader and `dropPending` can
  // reach a read begun in an earlier render.
  const [readFile] = useState(() => createLoadFor());
  const previewing = useAction(`${open}/${org}`, 'Could not preview that skill');
  const committing = useAction(choice?.preview.id, 'Could not import that skill');
  // Only the action of the visible step counts, so a refused import does not show its error beside
  // the source fields.
  const { pending: isBusy, error } = choice ? committing : previewing;

  // Every opening starts over in the mode of the last. A preview belongs to the workspace that it was made in.
  const [shown, setShown] = useState({ open, org });
  // State is set during render, not in an effect, so React renders again before the children are
  // drawn with the old step. `setShown` makes the condition false for that next pass; without it
  // the render would loop.
  if (shown.open !== open || shown.org !== org) {
    setShown({ open, org });
    // Closing changes neither the step nor the source. A switch of workspace while open drops the
    // preview but keeps the typed URL.
    if (open) setChoice(null);
    if (open && !shown.open) setSource({ mode: source.mode, ...NO_SOURCE });
  }

  // Merges into the state held at that moment, because a file read may finish after other fields
  // have changed. It also clears the preview error, so a new error has to be set after this call.
  function changeSource(change: Partial<ImportSource>) {
    setSource((held) => ({ ...held, ...change }));
    previewing.setError('');
  }

  // The former archive goes first, so a cancelled, oversized or unreadable choice leaves nothing
  // to submit.
  function chooseFile(file: File | undefined) {
    readFile.dropPending('archive');
    changeSource({ archive: null });
    if (!file) return;
    // Checked before reading, so an oversized file is not loaded into memory. A file of exactly
    // the limit passes.
    if (file.size > SKILL_IMPORT_MAX_BYTES) return previewing.setError(ARCHIVE_TOO_LARGE);
    readFile(
      'archive',
      () => readAsDataUrl(file),
      (data) => changeSource({ archive: { filename: file.name, data } }),
    ).catch(() => previewing.setError('Could not read that file.'));
  }

  // The assertion on `archive` holds because `submit` lets an upload through only when there is
  // one. A folder of blanks is sent as undefined.
  const runPreview = ({ mode, url, folder, archive }: ImportSource) =>
    previewing.run(
      () =>
        mode === 'github'
          ? previewGithubSkillImport({ url, path: folder.trim() || undefined, org })
          : previewUploadedSkillImport({ ...archive!, org }),
      (preview) => {
        // An empty string stands for no category in the form, and `runCommit` turns it back into
        // undefined. Visibility starts as private whatever the preview holds.
        const { name, description, categoryId = '' } = preview;
        setChoice({ preview, name, description, categoryId, visibility: 'private' });
      },
    );

  const runCommit = ({ preview, name, description, categoryId, visibility }: ImportChoice) =>
    committing.run(
      () =>
        commitSkillImport({
          previewId: preview.id,
          org,
          name: name.trim(),
          description: description.trim(),
          categoryId: categoryId || undefined,
          tags: preview.tags,
          visibility,
        }),
      (skill) => {
        onImported(skill);
        onClose();
      },
    );

  const isReady = Boolean(choice ? choice.name.trim() : source.mode === 'github' ? source.url.trim() : source.archive);
  // Which request runs depends on the step, and `isReady` is checked for that same step.
  const submit = () => isReady && (choice ? runCommit(choice) : runPreview(source));

  // The submit button lies in the footer, outside the form, and is tied to it by `formId`. While a
  // request runs, `onClose` is withheld and Back or Cancel is disabled, so its answer still finds
  // the step that asked.
  return (
    <Dialog
      open={open}
      onClose={isBusy ? undefined : onClose}
      className={cn(
        'w-[min(560px,calc(100vw-32px))]',
        choice && '[&>footer]:border-t [&>footer]:border-line [&>footer]:pt-3',
      )}
      title={
        <span className="flex items-center gap-2">
          <Import size={16} className="text-muted" />
          Import a skill
        </span>
      }
      description="Bring an Agent Skill from GitHub or a ZIP. Nuvra copies the files into your workspace and never executes scripts."
      footer={
        <>
          {/* Beside the buttons, where it is seen however far the form has scrolled. */}
          {error && (
            <Banner tone="danger" className="mb-1 w-full">
              {error}
            </Banner>
          )}
          <Button
            variant={choice ? 'ghost' : 'secondary'}
            className={choice ? 'mr-auto' : undefined}
            disabled={isBusy}
            onClick={choice ? () => setChoice(null) : onClose}
          >
            {choice ? 'Back' : 'Cancel'}
          </Button>
          <Button type="submit" form={formId} variant="primary" busy={isBusy} disabled={!isReady}>
            {choice ? 'Import skill' : 'Preview import'}
          </Button>
        </>
      }
    >
      <Form id={formId} onSubmit={submit} className="flex flex-col gap-3">
        {choice ? (
          <PreviewStep choice={choice} catalog={catalog} onChange={(change) => setChoice({ ...choice, ...change })} />
        ) : (
          <SourceStep source={source} isBusy={isBusy} onChange={changeSource} onChooseFile={chooseFile} />
        )}
      </Form>
    </Dialog>
  );
}
