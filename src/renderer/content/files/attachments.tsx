/*
 * Brings uploads, agents' artifacts, docs and skills into the one shape `ViewerFile` and draws
 * them as a row. The builders differ in the key under which content is kept and in the download
 * used for it; content is fetched when `load` is called, not when the object is built.
 * `AttachmentList` then goes by `mime`: skills become plain chips, docs become chips that
 * navigate, and everything else becomes a card. A click on a card stores its id, and while one is
 * stored `FileViewer` is mounted over the files that can be viewed.
 */
import { BookOpen } from 'lucide-react';
import { useState } from 'react';
import type { ChatAttachment } from '../../../common/chat';
import { DOC_ATTACHMENT_MIME, SKILL_ATTACHMENT_MIME } from '../../../common/message-kinds';
import { fetchIssueAttachmentBlob, fetchRoomUploadBlob } from '../../api/room-files';
import { useOpenDoc } from '../../navigation/open-doc';
import { directFileUrl, parseAuthedArtifact } from '../media/media-address';
import { loadPublicOrFallback, rememberViewerBlob, roomViewerKey } from '../media/viewer-blobs';
import { AttachmentCard, AttachmentChip } from './attachment-card';
import { DocGlyph } from './doc-glyph';
import { FileViewer, type ViewerFile } from './file-viewer';

/**
 * The key has to be unique across all places that keep files, since an attachment id alone says
 * nothing about its room, issue or run. Issue `i` with file `f 1` gives `issue:i:f 1`, which can't
 * meet a run's `automation-run:` key.
 */
function storedFile(attachment: ChatAttachment, key: string, download: () => Promise<Blob>): ViewerFile {
  const { id, name, mime, size } = attachment;
  const url = directFileUrl(attachment.url);
  // What an agent made is stored with its run, not among the uploads.
  const load = parseAuthedArtifact(attachment.url) ?? download;
  // `url` is the direct address or undefined, not the raw one of the attachment, so the viewer
  // can't show a picture from an address that needs a token.
  return { id, name, mime, size, url, load: () => loadPublicOrFallback(key, url, load) };
}

/**
 * Uses the same key as `rememberRoomUpload`. If the two drifted apart, a file just uploaded would
 * be downloaded again.
 */
export const roomViewerFile = (roomId: string, attachment: ChatAttachment): ViewerFile =>
  storedFile(attachment, roomViewerKey(roomId, attachment.id), () => fetchRoomUploadBlob(roomId, attachment.id));

export const issueViewerFile = (issueId: string, attachment: ChatAttachment): ViewerFile =>
  storedFile(attachment, `issue:${issueId}:${attachment.id}`, () => fetchIssueAttachmentBlob(issueId, attachment.id));

/**
 * Runs have no download by id, so an artifact whose address isn't recognised is left with a
 * rejection, whose message the viewer shows.
 */
export const runViewerFile = (runId: string, artifact: ChatAttachment): ViewerFile =>
  storedFile(artifact, `automation-run:${runId}:${artifact.id}`, () =>
    Promise.reject(new Error('File is not available')),
  );

/**
 * Fills the required `load` of docs and skills, which have no bytes of their own. The list keeps
 * both out of the viewer.
 */
const noContent = async () => new Blob();

/**
 * The `mime` is what `AttachmentList` tells a doc by, and a size of 0 stands for unknown.
 */
export const docViewerFile = ({ id, title }: { id: string; title: string }): ViewerFile => ({
  id,
  name: title,
  mime: DOC_ATTACHMENT_MIME,
  size: 0,
  url: `/docs/${encodeURIComponent(id)}`,
  load: noContent,
});

export const skillViewerFile = (skill: { id: string; name: string; pinnedRevision?: number | null }): ViewerFile => ({
  id: skill.id,
  name: skill.pinnedRevision == null ? skill.name : `${skill.name} · v${skill.pinnedRevision}`,
  mime: SKILL_ATTACHMENT_MIME,
  size: 0,
  url: '/skills',
  load: noContent,
});

/** Keeps a file that was just uploaded from here, so that it opens without a download. */
export const rememberRoomUpload = (roomId: string, fileId: string, blob: Blob): void =>
  rememberViewerBlob(roomViewerKey(roomId, fileId), blob);

interface Props {
  files: readonly ViewerFile[];
  /** Called with a file's id. */
  onRemove?: (id: string) => void;
  /** Pictures that the caller has at hand, by file id. */
  thumbUrls?: Readonly<Record<string, string>>;
  /** In a composer: pictures are small squares. */
  compact?: boolean;
}

/** The files, docs and skills that belong to something. Files open in the viewer, one after the other. */
export function AttachmentList({ files, onRemove, thumbUrls, compact }: Props) {
  // Holds an id rather than a position, so the right file stays open when the list changes. If
  // that file leaves the list, the viewer falls back to the first one.
  const [openId, setOpenId] = useState<string | null>(null);
  const openDoc = useOpenDoc();
  // Docs and skills are only named here: there is nothing of them to view.
  const viewable = files.filter(({ mime }) => mime !== DOC_ATTACHMENT_MIME && mime !== SKILL_ATTACHMENT_MIME);
  // Has to come after the hooks, which React needs in the same order on each render.
  if (files.length === 0) return null;
  return (
    <div className="flex flex-wrap items-start gap-2">
      {files.map((file) => {
        // The id is the React key, the key into `thumbUrls` and the argument of `onRemove`, so it
        // must be unique in the list across files, docs and skills.
        const { id, name, mime } = file;
        // Stays undefined when the caller gave no `onRemove`, so chips and cards can tell that
        // nothing can be taken out.
        const remove = onRemove && (() => onRemove(id));
        if (mime === SKILL_ATTACHMENT_MIME) {
          const mark = (
            <span className="flex size-8 shrink-0 items-center justify-center rounded-md bg-control text-secondary">
              <BookOpen size={14} />
            </span>
          );
          return <AttachmentChip key={id} name={name} detail="Skill" mark={mark} title={name} onRemove={remove} />;
        }
        if (mime === DOC_ATTACHMENT_MIME) {
          return (
            <AttachmentChip
              key={id}
              name={name}
              detail="Doc"
              mark={<DocGlyph size={28} />}
              title={`Open ${name}`}
              onOpen={() => openDoc(id)}
              onRemove={remove}
            />
          );
        }
        return (
          <AttachmentCard
            key={id}
            file={file}
            thumbUrl={thumbUrls?.[id]}
            onOpen={() => setOpenId(id)}
            onRemove={remove}
            compact={compact}
          />
        );
      })}
      {openId !== null && (
        <FileViewer files={viewable} activeId={openId} onActiveId={setOpenId} onClose={() => setOpenId(null)} />
      )}
    </div>
  );
}
