import type { ChatAttachment, ChatMessage } from '../../../common/chat';
import { AuthMedia } from '../../content/media/auth-media';
import { MessageAttachments } from './message-attachments';

interface Props {
  roomId?: string;
  attachments?: ChatAttachment[];
  /** The message's text as it is shown. */
  content: string;
}

/** The files that the text beside them doesn't show already. */
export const unshownFiles = ({ attachments = [], content }: Pick<ChatMessage, 'attachments' | 'content'>) =>
  attachments.filter(({ url }) => !content.includes(url) && !content.includes(encodeURIComponent(url)));

export const isMedia = ({ mime }: ChatAttachment) => /^(image|video)\//.test(mime);

/** The files that an agent made: pictures and videos in place, the rest as cards. */
export function AgentAttachments({ roomId, ...message }: Props) {
  if (!roomId) return null;
  const unshown = unshownFiles(message);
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
