import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { type ArdixContext, onArdixContext } from '../../chat/ardix/ardix-context';
import { ArdixContextCard } from '../../chat/ardix/ardix-context-card';
import { Button } from '../../kit/button';
import { ROOM_CHAT_COLUMN_CLASS } from '../../kit/chat-column';
import { cn } from '../../lib/cn';
import { useOnView } from '../../lib/on-view';
import { AgentComposerStatus } from '../agent-status/agent-composer-status';
import type { PloveInputHandle } from '../composer/plove-input';
import type { Written } from '../context/handoff';
import { useRoomContext, useRoomValue } from '../context/room-context';
import type { RoomView } from '../context/room-view';
import { AgentComposer } from './agent-composer';
import { MachineOfflineNotice } from './machine-offline-notice';
import { STARTER_PROMPTS } from './starter-prompts';
import { useHandoffDraft } from './use-handoff-draft';
import { useReadyToWrite } from './use-ready-to-write';

const quoted = ({ snippet }: ArdixContext) => snippet.replace(/^/gm, '> ');

/** The first thing that went wrong, by how much it concerns what the person is doing. */
export function firstError(view: RoomView): string {
  const { errorByAgent, selectedAgentId, agentError, splitActive } = view;
  // Another agent's trouble is told in its own chat.
  const isElsewhere =
    !splitActive &&
    errorByAgent[selectedAgentId ?? ''] !== agentError &&
    Object.values(errorByAgent).includes(agentError);
  return (
    view.agentSendError ||
    view.actionError ||
    (isElsewhere ? '' : agentError) ||
    view.modelError ||
    view.cursorSessionError
  );
}

/** Everything under the chat of the selected agent; `tall` while that chat is empty. */
export function ComposerArea({ tall }: { tall: boolean }) {
  const { selectedAgent, sendFromAgentComposer, openAddAgent, canManage, canPloveSelected } = useRoomContext(
    'selectedAgent',
    'sendFromAgentComposer',
    'openAddAgent',
    'canManage',
    'canPloveSelected',
  );
  const error = useRoomValue(firstError);
  const isKnown = useRoomValue(({ isLive, agents }) => isLive || agents.length > 0);
  const composer = useRef<PloveInputHandle>(null);
  const [context, setContext] = useState<ArdixContext | null>(null);
  const isOnView = useOnView();
  const take = useEffectEvent((context: ArdixContext) => isOnView && setContext(context));
  useEffect(() => onArdixContext((context) => take(context)), []);
  useHandoffDraft(composer, selectedAgent?.id);
  useReadyToWrite(composer, selectedAgent?.id);

  const send = (written: Written) => {
    const text = context ? `${quoted(context)}\n\n${written.text}` : written.text;
    if (!sendFromAgentComposer(selectedAgent?.id ?? null, { ...written, text })) return false;
    setContext(null);
    return true;
  };
  const { runtime, machineId, machineName } = selectedAgent ?? {};
  return (
    <div className={cn(ROOM_CHAT_COLUMN_CLASS, 'flex flex-col gap-2 pb-6')}>
      {error && (
        <p role="alert" className="px-3 text-sm wrap-anywhere text-danger-text">
          {error}
        </p>
      )}
      {runtime === 'local' && machineId && <MachineOfflineNotice machineId={machineId} machineName={machineName} />}
      <div>
        {selectedAgent && <AgentComposerStatus agent={selectedAgent} />}
        <AgentComposer
          ref={composer}
          agent={selectedAgent}
          onSend={send}
          tall={tall}
          placeholder={
            selectedAgent
              ? 'Ask anything… @ an agent to hand off this reply'
              : isKnown
                ? 'Add an agent to start chatting…'
                : ''
          }
          preview={context && <ArdixContextCard context={context} onRemove={() => setContext(null)} />}
          banner={
            isKnown &&
            !selectedAgent && (
              <div className="flex items-center gap-2 px-1.5 pb-2 text-secondary">
                No agents in this session yet.
                {canManage && (
                  <Button size="sm" onClick={openAddAgent}>
                    Add an agent
                  </Button>
                )}
              </div>
            )
          }
        />
      </div>
      {tall && selectedAgent && canPloveSelected && (
        <div className="flex flex-wrap justify-center gap-2 pt-1">
          {STARTER_PROMPTS.map(({ label, icon, prompt }) => (
            <Button key={label} size="sm" icon={icon} onClick={() => composer.current?.draft(prompt)}>
              {label}
            </Button>
          ))}
        </div>
      )}
    </div>
  );
}
