import type { ChatAttachment } from '../../../common/chat';
import { AuthMedia } from '../../content/media/auth-media';
import { MessageAttachments } from './message-attachments';

interface Props {
  roomId?: string;
  attachments?: ChatAttachment[];
  /** The message's text as it is shown. */
  content: string;
}

const isMedia = ({ mime }: ChatAttachment) => /^(image|video)\//.test(mime);

/** The files that an agent made and its text doesn't show already: pictures and videos in place, the rest as cards. */
export function AgentAttachments({ roomId, attachments = [], content }: Props) {
  if (!roomId) return null;
  const unshown = attachments.filter(({ url }) => !content.includes(url) && !content.includes(encodeURIComponent(url)));
  return (
    <>
      {unshown.filter(isMedia).map((file) => (
        <div key={file.id} className="mt-2">
          <AuthMedia
            src={file.url}
            kind={file.mime.startsWith('video/') ? 'video' : 'img'}
            alt={file.name}
            instead={<MessageAttachments roomId={roomId} attachments={[file]} />}
          />
        </div>
      ))}
      <MessageAttachments roomId={roomId} attachments={unshown.filter((file) => !isMedia(file))} />
    </>
  );
}
