import { Check, Copy, ExternalLink, MessageSquare, Play } from 'lucide-react';
import { useState } from 'react';
import { syncSandboxTerminal } from '../../api/agent-workspace';
import { Button } from '../../kit/button';
import { Form } from '../../kit/form';
import { Input } from '../../kit/input';
import { cn } from '../../lib/cn';
import { counted } from '../../lib/counted';
import { useAction } from '../../lib/use-action';
import { useCopy } from '../../lib/use-copy';
import { type SignInPrompt, signInOf } from './sign-in';

const BAR = 'flex shrink-0 flex-wrap items-center gap-x-2 gap-y-1.5 border-b border-line px-3 py-2 text-sm';

interface SignInProps {
  backend: string;
  /** Null until the sign-in is started. */
  prompt: SignInPrompt | null;
  isOpen: boolean;
  onStart: () => void;
  onCheck: () => void;
  onType: (line: string) => void;
}

export function SignInBanner({ backend, prompt, isOpen, onStart, onCheck, onType }: SignInProps) {
  const [code, setCode] = useState('');
  const [copied, copy] = useCopy();
  const { plan, givesCode } = signInOf(backend);
  if (!prompt) {
    return (
      <div className={cn(BAR, 'bg-warning-soft')}>
        <p className="min-w-48 flex-1 text-ink">
          This agent runs on your {plan} plan. Sign in once; it's remembered for this agent's sandbox.
        </p>
        <Button size="sm" variant="primary" disabled={!isOpen} onClick={onStart}>
          Sign in to {plan}
        </Button>
      </div>
    );
  }
  const { url, deviceCode } = prompt;
  const submit = () => {
    if (!code.trim()) return;
    onType(code.trim());
    setCode('');
  };
  return (
    <div className={cn(BAR, 'bg-warning-soft')}>
      <p className="grow whitespace-pre-wrap text-ink">
        {url
          ? `1. Open the sign-in page  2. ${givesCode ? 'Enter the code' : 'Paste the code it shows'}`
          : 'Waiting for the sign-in link…'}
      </p>
      {url && (
        <a
          href={url}
          target="_blank"
          rel="noreferrer"
          className="flex h-7 items-center gap-1 font-medium text-accent-text hover:underline"
        >
          Open sign-in page
          <ExternalLink size={12} />
        </a>
      )}
      <Button size="sm" onClick={onCheck}>
        Check again
      </Button>
      {givesCode && deviceCode && (
        <div className="w-full">
          <Button
            size="sm"
            title="Copy code"
            icon={copied ? Check : Copy}
            className="font-mono"
            onClick={() => copy(deviceCode)}
          >
            {deviceCode}
          </Button>
        </div>
      )}
      {!givesCode && url && (
        <Form className="flex w-full gap-1.5" onSubmit={submit}>
          <Input
            aria-label="Sign-in code"
            placeholder="Paste the code here"
            autoComplete="off"
            spellCheck={false}
            className="h-7"
            value={code}
            onChange={(event) => setCode(event.target.value)}
          />
          <Button size="sm" type="submit" disabled={!code.trim()}>
            Submit
          </Button>
        </Form>
      )}
    </div>
  );
}

export const SignedInLine = ({ method }: { method?: string }) => (
  <p role="status" className={cn(BAR, 'text-success-text')}>
    Signed in{method ? ` (${method})` : ''}. Send the agent a message to run on your plan.
  </p>
);

interface ResumeProps {
  roomId: string;
  agentId: string;
  command: string;
  isOpen: boolean;
  onType: (line: string) => void;
}

const syncNote = (added: number) => (added ? `Added ${counted(added, 'message')} to the chat` : 'Chat is up to date');

export function ResumeBar({ roomId, agentId, command, isOpen, onType }: ResumeProps) {
  const [note, setNote] = useState('');
  const syncing = useAction(null, 'Sync failed');
  const sync = () => {
    setNote('');
    void syncing.run(
      () => syncSandboxTerminal(roomId, agentId),
      ({ imported }) => setNote(syncNote(imported)),
    );
  };
  return (
    <div className={BAR}>
      <Button size="sm" icon={Play} title={command} disabled={!isOpen} onClick={() => onType(command)}>
        Continue chat here
      </Button>
      <Button
        size="sm"
        icon={MessageSquare}
        title="Add this terminal's conversation to the chat"
        busy={syncing.pending}
        onClick={sync}
      >
        Sync to chat
      </Button>
      <span className="grow" />
      <p role="status" className={cn('text-xs', syncing.error ? 'text-danger-text' : 'text-muted')}>
        {syncing.error || note || 'Keeps running if you close this tab · /exit before chatting'}
      </p>
    </div>
  );
}
