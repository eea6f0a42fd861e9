import { messageHref } from '../../../common/room-link';
import { AgentMark } from '../../kit/brand/agent-mark';
import { Button } from '../../kit/button';
import { useAskArdix } from './use-ask-ardix';

const SNIPPET_LENGTH = 4000;

interface Props {
  orgId?: string | null;
  roomId?: string | null;
  messageId: string;
  title: string;
  content: string;
}

/** Hands a text of the conversation to Ardix as context. */
export function AskArdixAction({ orgId, roomId = null, messageId, title, content }: Props) {
  const ask = useAskArdix();
  if (!orgId || !content.trim()) return null;
  const href = roomId && messageHref(roomId, messageId);
  const context = { kind: 'room', title, snippet: content.slice(0, SNIPPET_LENGTH), href, roomId } as const;
  return (
    <Button size="sm" variant="ghost" className="font-normal text-muted" onClick={() => ask(context)}>
      <AgentMark size={14} />
      Ask Ardix
    </Button>
  );
}
