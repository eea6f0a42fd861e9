import { BookmarkPlus, Check, CornerUpRight } from 'lucide-react';
import { useState } from 'react';
import type { ChatMessage } from '../../../common/chat';
import { createMemory } from '../../api/memories';
import { Markdown } from '../../content/markdown/markdown';
import { AgentMark } from '../../kit/brand/agent-mark';
import { Button } from '../../kit/button';
import { AskArdixAction } from '../ardix/ask-ardix-action';
import { ArdixSourceRow } from '../ardix/sources';
import { SlackRow } from './slack-row';

/** The room's composer takes the text that comes with it. */
export const HANDOFF_EVENT = 'nuvra-handoff';

interface Props {
  message: ChatMessage;
  /** The live text of the message. */
  content: string;
  orgId?: string | null;
  roomId?: string | null;
  /** False where the composer is locked, for viewers among others. */
  canDirect?: boolean;
}

/** An answer of Ardix in an agent's chat. */
export function NuvraReply({ message, content, orgId, roomId, canDirect = true }: Props) {
  const [saved, setSaved] = useState<'no' | 'saving' | 'yes'>('no');

  const sendToAgent = () => {
    const detail = `Use this from Ardix and continue:\n\n${content}`;
    window.dispatchEvent(new CustomEvent(HANDOFF_EVENT, { detail }));
  };

  const save = async () => {
    if (!orgId || saved !== 'no') return;
    setSaved('saving');
    try {
      await createMemory(orgId, {
        ...(roomId ? { scope: 'room', scopeId: roomId } : { scope: 'shared' }),
        kind: 'discovery',
        title: content.replace(/\s+/g, ' ').slice(0, 120) || 'Ardix answer',
        content: content.slice(0, 4000),
      });
      setSaved('yes');
    } catch {
      // The button offers it again.
      setSaved('no');
    }
  };

  return (
    <SlackRow avatar={<AgentMark size={36} />} name="Ardix" ts={message.ts}>
      <Markdown byAgent content={content} />
      <ArdixSourceRow sources={message.space?.sources} />
      <div className="mt-1 -ml-2 flex flex-wrap gap-0.5">
        {canDirect && (
          <Button
            size="sm"
            variant="ghost"
            icon={CornerUpRight}
            className="font-normal text-muted"
            onClick={sendToAgent}
          >
            Send to agent
          </Button>
        )}
        {orgId && (
          <Button
            size="sm"
            variant="ghost"
            icon={saved === 'yes' ? Check : BookmarkPlus}
            busy={saved === 'saving'}
            disabled={saved === 'yes'}
            className="font-normal text-muted"
            onClick={save}
          >
            {{ no: 'Save to memory', saving: 'Saving…', yes: 'Saved' }[saved]}
          </Button>
        )}
        <AskArdixAction orgId={orgId} roomId={roomId} messageId={message.id} title="Ardix answer" content={content} />
      </div>
    </SlackRow>
  );
}
