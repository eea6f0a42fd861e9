import { useEffect, useEffectEvent } from 'react';
import { SPACE_CHANNEL_ID } from '../../../common/message-kinds';
import { PloveInput, type PloveInputProps } from '../composer/plove-input';
import { draftKey, isEmpty, useDraft } from '../context/drafts';
import type { Written } from '../context/handoff';
import { useRoomContext } from '../context/room-context';
import { ARCHIVED } from '../context/room-view';

interface Props
  extends Pick<PloveInputProps, 'ref' | 'chat' | 'placeholder' | 'mentionOptions' | 'compact' | 'banner' | 'preview'> {
  threadId?: string;
  onSend: (written: Written) => boolean;
}

/** The composer as spaces and threads have it: rich text, and nothing that belongs to one agent. */
export function SpaceInput({ threadId, placeholder, onSend, ...rest }: Props) {
  const { roomId, roomInfo, connected, isArchived, notifySpaceTyping } = useRoomContext(
    'roomId',
    'roomInfo',
    'connected',
    'isArchived',
    'notifySpaceTyping',
  );
  return (
    <PloveInput
      {...rest}
      roomId={roomId}
      orgId={threadId ? undefined : roomInfo?.orgId}
      agentId={SPACE_CHANNEL_ID}
      connected={connected}
      canPlove={connected && !isArchived}
      ploveLockReason={isArchived ? ARCHIVED : undefined}
      placeholder={isArchived ? ARCHIVED : placeholder}
      hideModelPicker
      enableSkills={false}
      enableFormatting
      onSend={(text, attachmentIds, docIds) => onSend({ text, attachmentIds, docIds })}
      onTyping={() => notifySpaceTyping(true, threadId)}
      onTypingStop={() => notifySpaceTyping(false, threadId)}
    />
  );
}

export const ErrorLine = ({ error }: { error: string }) =>
  error && (
    <p role="alert" className="px-3 text-sm wrap-anywhere text-danger-text">
      {error}
    </p>
  );

interface SendErrorProps {
  chat: string;
  error: string;
  /** The text that it is about is gone. */
  onOver: () => void;
}

/** Why the text of `chat` didn't go out, above the box that it is still in. */
export function SendError({ chat, error, onOver }: SendErrorProps) {
  const { roomId, userId = '' } = useRoomContext('roomId', 'userId');
  const isOver = isEmpty(useDraft(draftKey(userId, roomId, chat))) && error !== '';
  const end = useEffectEvent(onOver);
  useEffect(() => {
    if (isOver) end();
  }, [isOver]);
  return <ErrorLine error={error} />;
}
