import type { ReactNode } from 'react';
import { AgentMark } from '../../../kit/brand/agent-mark';
import { Button } from '../../../kit/button';
import { ROOM_CHAT_COLUMN_CLASS } from '../../../kit/chat-column';
import { cn } from '../../../lib/cn';
import { useStore } from '../../../lib/store';
import type { AskStore } from './ask-store';
import { DigestCard } from './digest-card';

const ASK_SUGGESTIONS = [
  'What shipped this week?',
  'What did we decide about pricing?',
  'Who worked on auth recently?',
  'What needs my attention today?',
];

/** What stands above the composer of an empty conversation. */
export function WelcomeHead({ notes }: { notes: ReactNode }) {
  return (
    <div className={ROOM_CHAT_COLUMN_CLASS}>
      {notes}
      <div className="flex flex-col items-center pt-[clamp(16px,20vh_-_96px,96px)] pb-6 text-center">
        <AgentMark size={72} />
        <h1 className="mt-4 text-xl font-semibold text-ink">What do you want to know?</h1>
        <p className="mt-1 text-balance text-muted">
          Answers from your team's sessions, memories and activity, each with sources you can open.
        </p>
      </div>
    </div>
  );
}

/** What stands under it. */
export function Starters({ ask, onSuggest }: { ask: AskStore; onSuggest: (question: string) => void }) {
  const digest = useStore(ask, (state) => state.digest);
  return (
    <div className={cn(ROOM_CHAT_COLUMN_CLASS, 'flex flex-col gap-8 pt-3 pb-8')}>
      <div className="flex flex-wrap justify-center gap-1.5">
        {ASK_SUGGESTIONS.map((question) => (
          <Button key={question} size="sm" className="font-normal text-secondary" onClick={() => onSuggest(question)}>
            {question}
          </Button>
        ))}
      </div>
      {digest && <DigestCard digest={digest} onAsk={onSuggest} />}
    </div>
  );
}
