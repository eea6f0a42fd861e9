import { Send } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { SwarmDirective } from '../../../../common/api/swarms';
import { postSwarmDirective } from '../../../api/swarms';
import { Button } from '../../../kit/button';
import { Select } from '../../../kit/select';
import { Textarea } from '../../../kit/textarea';
import { isSubmitKey } from '../../../lib/submit-key';
import { typedSince } from '../../../lib/typed-since';
import { useAction } from '../../../lib/use-action';

const PLACEHOLDERS = {
  plan: 'Plove the swarm — e.g. “Drop speculative decoding, go deeper on KV-cache offload.” @mention agents to wake them.',
  questions: 'Answer a question from the swarm…',
};

export interface BoardComposerProps {
  swarmId: string;
  onPosted: () => void;
  onUnsentChange: (hasUnsentText: boolean) => void;
}

export function BoardComposer({ swarmId, onPosted, onUnsentChange }: BoardComposerProps) {
  const [draft, setDraft] = useState('');
  const [channel, setChannel] = useState<SwarmDirective['channel']>('plan');
  const { run, pending, error } = useAction(swarmId, 'Failed to post');
  const text = draft.trim();
  const hasText = text !== '';
  useEffect(() => {
    onUnsentChange(hasText);
    return () => onUnsentChange(false);
  }, [hasText, onUnsentChange]);

  const post = () => {
    if (!hasText) return;
    void run(
      () => postSwarmDirective(swarmId, text, channel),
      () => {
        setDraft((now) => typedSince(now, draft));
        onPosted();
      },
    );
  };

  return (
    <div className="flex flex-col gap-2 rounded-xl border border-line-strong/60 bg-raised p-2.5 shadow-raised focus-within:border-accent">
      <Textarea
        rows={2}
        aria-label="Post to the board"
        placeholder={PLACEHOLDERS[channel]}
        className="field-sizing-content max-h-60 min-h-10 resize-none rounded-none border-0 bg-transparent px-1 py-0 text-base"
        value={draft}
        onChange={(event) => setDraft(event.target.value)}
        onKeyDown={(event) => isSubmitKey(event) && post()}
      />
      <div className="flex items-center gap-3">
        <Select
          aria-label="Channel"
          boxClassName="w-auto shrink-0"
          value={channel}
          onChange={(event) => setChannel(event.target.value === 'questions' ? 'questions' : 'plan')}
        >
          <option value="plan">Directive → #plan</option>
          <option value="questions">Answer → #questions</option>
        </Select>
        {error && (
          <p role="alert" className="text-sm text-danger-text">
            {error}
          </p>
        )}
        <Button variant="primary" icon={Send} busy={pending} disabled={!hasText} className="ml-auto" onClick={post}>
          Post
        </Button>
      </div>
    </div>
  );
}
