import type { ChatAttachment } from '../../../common/chat';
import { DOC_ATTACHMENT_MIME, SKILL_ATTACHMENT_MIME } from '../../../common/message-kinds';
import { AttachmentList, docViewerFile, roomViewerFile, skillViewerFile } from '../../content/files/attachments';

function viewerFile(roomId: string, attachment: ChatAttachment) {
  const { id, name, mime } = attachment;
  if (mime === DOC_ATTACHMENT_MIME) return docViewerFile({ id, title: name });
  if (mime === SKILL_ATTACHMENT_MIME) return skillViewerFile({ id, name });
  return roomViewerFile(roomId, attachment);
}

/** The files, docs and skills that came with a message. */
export function MessageAttachments({ roomId, attachments }: { roomId?: string; attachments?: ChatAttachment[] }) {
  if (!roomId || !attachments?.length) return null;
  return (
    <div className="mt-2">
      <AttachmentList files={attachments.map((attachment) => viewerFile(roomId, attachment))} />
    </div>
  );
}
