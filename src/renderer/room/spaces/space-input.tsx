import { SPACE_CHANNEL_ID } from '../../../common/message-kinds';
import { PloveInput, type PloveInputProps } from '../composer/plove-input';
import type { Written } from '../context/handoff';
import { ComposerRefusals } from '../context/refusal-note';
import { useRoomContext } from '../context/room-context';
import { ARCHIVED } from '../context/room-view';

interface Props
  extends Pick<PloveInputProps, 'ref' | 'chat' | 'placeholder' | 'mentionOptions' | 'compact' | 'banner' | 'note'> {
  label: string;
  threadId?: string;
  onSend: (written: Written) => boolean;
}

/** The composer as spaces and threads have it: rich text, and nothing that belongs to one agent. */
export function SpaceInput({ threadId, placeholder, onSend, ...rest }: Props) {
  const { roomId, roomInfo, connected, refusal, isArchived, notifySpaceTyping } = useRoomContext();
  return (
    <PloveInput
      {...rest}
      roomId={roomId}
      orgId={threadId ? undefined : roomInfo?.orgId}
      agentId={SPACE_CHANNEL_ID}
      connected={connected}
      refusal={refusal}
      canPlove={!isArchived}
      isClosed={isArchived}
      ploveLockReason={isArchived ? ARCHIVED : undefined}
      placeholder={isArchived ? ARCHIVED : placeholder}
      hideModelPicker
      enableSkills={false}
      enableFormatting
      onSend={(text, attachmentIds, docIds, meant) => onSend({ text, attachmentIds, docIds, meant })}
      onTyping={() => notifySpaceTyping(true, threadId)}
      onTypingStop={() => notifySpaceTyping(false, threadId)}
      refusals={<ComposerRefusals chat={rest.chat ?? SPACE_CHANNEL_ID} />}
    />
  );
}
