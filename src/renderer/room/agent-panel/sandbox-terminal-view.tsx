import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { fetchSandboxAuth } from '../../api/agent-workspace';
import { Label } from '../../kit/label';
import { counted } from '../../lib/counted';
import { listen } from '../../lib/listen';
import { readStored, removeStored } from '../../lib/page-storage';
import { useResource } from '../../lib/resource';
import type { RoomSocket } from '../live/room-socket';
import { PanelMessage, PanelSpinner } from './panel-message';
import { SECTION_EVENT } from './panel-section';
import { ResumeBar, SignedInLine, SignInBanner } from './sandbox-banners';
import { extractSignInPrompt, SIGN_IN_POLL_LIMIT, SIGN_IN_POLL_MS, type SignInPrompt } from './sign-in';
import { NewTerminalButton, ReconnectBar, TerminalTabButtons } from './terminal-bars';
import { continueInTerminalKey, sandboxTerminalsKey } from './terminal-keys';
import { CONNECTING, endShell, sandboxLine } from './terminal-line';
import { sandboxTabs, useTerminalTabs } from './terminal-tabs';
import { useRunEnd } from './use-run-end';
import { Xterm } from './xterm';

const SIDE_LIST_FROM_PX = 620;
/** How much of the latest output is searched for a sign-in link. */
const MAX_OUTPUT = 20_000;

interface Props {
  roomId: string;
  agentId: string;
  backend: string;
  socket: RoomSocket | null;
  width: number;
  isRunning?: boolean;
}

/** Terminals beside a cloud agent's tool, to sign it in or go on with its conversation. The caller keys it by the agent. */
export const SandboxTerminalView = ({ socket, ...rest }: Props) =>
  socket ? <SandboxTerminals socket={socket} {...rest} /> : <PanelMessage>Connecting…</PanelMessage>;

/** Reads the link and code from the output once started, and polls until the tool is signed in. */
function useSignIn(isSignedIn: boolean, check: () => void) {
  const [prompt, setPrompt] = useState<SignInPrompt | null>(null);
  const output = useRef('');
  const isWaiting = prompt !== null && !isSignedIn;
  useEffect(() => {
    if (!isWaiting) return;
    let polls = 0;
    const timer = setInterval(() => (++polls > SIGN_IN_POLL_LIMIT ? clearInterval(timer) : check()), SIGN_IN_POLL_MS);
    return () => clearInterval(timer);
  }, [isWaiting, check]);
  return {
    prompt,
    start: () => setPrompt(extractSignInPrompt('')),
    onOutput(data: string) {
      if (!isWaiting) return;
      output.current = (output.current + data).slice(-MAX_OUTPUT);
      const next = extractSignInPrompt(output.current);
      setPrompt((shown) => (shown?.url === next.url && shown.deviceCode === next.deviceCode ? shown : next));
    },
  };
}

/** Carries out a stored "Continue in terminal" once, as soon as there is a shell to type into. */
function useContinueRequest(agentId: string, isReady: boolean, resume: () => void): void {
  const onRequest = useEffectEvent(resume);
  useEffect(() => {
    if (!isReady) return;
    const key = continueInTerminalKey(agentId);
    const take = () => {
      if (readStored(key, 'session') !== '1') return;
      removeStored(key, 'session');
      onRequest();
    };
    take();
    // The request may come while the terminal is open already.
    return listen(window, { [SECTION_EVENT]: take });
  }, [agentId, isReady]);
}

function SandboxTerminals({ roomId, agentId, backend, socket, width, isRunning }: Props & { socket: RoomSocket }) {
  const { tabs, activeId, select, add, remove } = useTerminalTabs(sandboxTerminalsKey(roomId, agentId), sandboxTabs);
  const { data: auth, error, reload } = useResource(agentId, () => fetchSandboxAuth(roomId, agentId));
  // A run may have begun the conversation that can go on here.
  useRunEnd(isRunning, reload);
  const line = useMemo(() => sandboxLine(socket, agentId, activeId), [socket, agentId, activeId]);
  const [reported, setReported] = useState({ line, status: CONNECTING });
  const [generation, setGeneration] = useState(0);
  const status = reported.line === line ? reported.status : CONNECTING;
  const isOpen = status.state === 'open';
  const signIn = useSignIn(auth?.loggedIn ?? false, reload);
  const terminal = useRef<{ focus(): void }>(null);
  const type = (command: string) => {
    line.input(`${command}\r`);
    // The tool's next question is answered there.
    terminal.current?.focus();
  };
  useContinueRequest(agentId, isOpen && Boolean(auth?.resumeCommand), () => type(auth!.resumeCommand!));

  if (!auth) {
    return error ? (
      <PanelMessage tone="danger">{error}</PanelMessage>
    ) : (
      <PanelSpinner>Starting the sandbox…</PanelSpinner>
    );
  }
  const isOnPlan = auth.mode === 'subscription';
  const needsSignIn = isOnPlan && !auth.loggedIn;
  const hasSideList = width >= SIDE_LIST_FROM_PX;
  const startSignIn = () => {
    signIn.start();
    type(`clear; ${auth.loginCommand}`);
  };
  const removeTab = (id: string) => {
    // Its terminal has to let go of the shell first.
    flushSync(() => remove(id));
    endShell(sandboxLine(socket, agentId, id));
  };
  const reconnect = () => {
    setReported({ line, status: CONNECTING });
    setGeneration(generation + 1);
  };

  return (
    <div className="flex h-full flex-col">
      {needsSignIn && (
        <SignInBanner
          backend={backend}
          prompt={signIn.prompt}
          isOpen={isOpen}
          onStart={startSignIn}
          onCheck={reload}
          onType={type}
        />
      )}
      {!needsSignIn && auth.resumeCommand && (
        <ResumeBar roomId={roomId} agentId={agentId} command={auth.resumeCommand} isOpen={isOpen} onType={type} />
      )}
      {isOnPlan && auth.loggedIn && signIn.prompt && <SignedInLine method={auth.method} />}
      {!hasSideList && (
        <div className="flex h-10 shrink-0 items-center gap-0.5 overflow-x-auto border-b border-line px-2 [scrollbar-width:none]">
          <TerminalTabButtons tabs={tabs} activeId={activeId} select={select} />
          <NewTerminalButton onClick={add} />
        </div>
      )}
      <div className="flex min-h-0 flex-1">
        <div className="flex min-w-0 flex-1 flex-col">
          <ReconnectBar {...status} onReconnect={reconnect} />
          <Xterm
            key={generation}
            ref={terminal}
            line={line}
            onStatus={(next) => setReported({ line, status: next })}
            onOutput={signIn.onOutput}
          />
        </div>
        {hasSideList && (
          <div className="flex w-48 shrink-0 flex-col gap-0.5 overflow-y-auto border-l border-line p-1.5">
            <div className="flex items-center justify-between pl-2">
              <Label>{counted(tabs.length, 'Terminal')}</Label>
              <NewTerminalButton onClick={add} />
            </div>
            <TerminalTabButtons tabs={tabs} activeId={activeId} select={select} onRemove={removeTab} />
          </div>
        )}
      </div>
    </div>
  );
}
