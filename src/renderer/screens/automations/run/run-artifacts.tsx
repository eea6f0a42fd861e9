import { Paperclip } from 'lucide-react';
import type { AutomationRunDetail, RunArtifact } from '../../../../common/automations';
import { AttachmentList, runViewerFile } from '../../../content/files/attachments';
import { AuthMedia } from '../../../content/media/auth-media';

const isMedia = ({ mime }: RunArtifact) => /^(image|video)\//.test(mime);

/** The files that a run made and its replies don't show already. */
export function RunArtifacts({ detail: { id: runId, artifacts, transcript } }: { detail: AutomationRunDetail }) {
  const unshown = artifacts.filter(
    ({ url }) => !transcript.some((entry) => entry.kind === 'assistant' && entry.text.includes(url)),
  );
  if (unshown.length === 0) return null;
  return (
    <div className="flex flex-col gap-2">
      <h3 className="flex items-center gap-1.5 text-ui font-medium text-secondary">
        <Paperclip size={14} className="text-faint" />
        Files from this run
      </h3>
      {unshown.filter(isMedia).map(({ id, url, mime, name }) => (
        <div key={id}>
          <AuthMedia src={url} kind={mime.startsWith('video/') ? 'video' : 'img'} alt={name} />
        </div>
      ))}
      <AttachmentList files={unshown.filter((file) => !isMedia(file)).map((file) => runViewerFile(runId, file))} />
    </div>
  );
}
