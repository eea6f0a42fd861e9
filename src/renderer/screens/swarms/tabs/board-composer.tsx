/*
 * Lets a person write a post to a swarm's board, on the plan or the questions channel. Text and
 * channel live together in a stored draft keyed by swarm, which the exported hook reads as well to
 * tell whether something is unsent. Posting sends the trimmed text, marks the draft as sent and
 * then leaves the follow-up to the caller's onPosted. A blank draft is reported to the API module
 * as given up.
 */
import { Send } from 'lucide-react';
import { useEffect } from 'react';
import type { SwarmDirective } from '../../../../common/api/swarms';
import { giveUpDirective, postSwarmDirective } from '../../../api/swarms';
import { Button } from '../../../kit/button';
import { Choice } from '../../../kit/choice';
import { StatusLine } from '../../../kit/settings/status-line';
import { Textarea } from '../../../kit/textarea';
import { onSubmitKey } from '../../../lib/submit-key';
import { useAction } from '../../../lib/use-action';
import { useDraft } from '../../../state/drafts';
import { DraftNote } from '../../../widgets/drafts/draft-note';

const PLACEHOLDERS = {
  plan: 'Plove the swarm — e.g. “Drop speculative decoding, go deeper on KV-cache offload.” @mention agents to wake them.',
  questions: 'Answer a question from the swarm…',
};

export interface BoardComposerProps {
  swarmId: string;
  onPosted: () => void;
}

/**
 * The starting value of a draft, shared by the composer and the hook so both agree on what an
 * untouched one looks like. The cast keeps channel as the union type, where a bare literal would
 * widen to string.
 */
const NO_POST = { text: '', channel: 'plan' as SwarmDirective['channel'] };

/**
 * The composer and useHasDirective must build the key here, or the hook would look at a different
 * draft from the one being typed.
 */
const directivePlace = (swarmId: string) => `swarm:${swarmId}:directive`;
/** Whether there is an unsent post to the board of that swarm. */
export const useHasDirective = (swarmId: string): boolean =>
  useDraft(directivePlace(swarmId), NO_POST).value.text.trim() !== '';

export function BoardComposer({ swarmId, onPosted }: BoardComposerProps) {
  const draft = useDraft(directivePlace(swarmId), NO_POST);
  const { channel } = draft.value;
  const { run, pending, error } = useAction(swarmId, 'Failed to post');
  // Trimmed for the check and for sending, while the text box keeps showing the raw value. A draft
  // of spaces alone therefore counts as empty.
  const text = draft.value.text.trim();
  const hasText = text !== '';

  // Depends on the boolean and not on the text, so it runs when the draft turns blank or the swarm
  // changes, not on each keystroke. It also runs on mount when there is no text.
  useEffect(() => {
    if (!hasText) giveUpDirective(swarmId);
  }, [hasText, swarmId]);

  // The guard is needed because the submit key reaches this function without passing the button's
  // disabled state. The draft is marked as sent only after the request resolves, so a failed post
  // skips that step and the words stay in the box. Both the text and the draft value come from the
  // render that was submitted.
  const post = () => {
    if (!hasText) return;
    void run(async () => {
      await postSwarmDirective(swarmId, text, channel);
      draft.sent(draft.value);
    }, onPosted);
  };

  return (
    <div className="flex flex-col gap-2 rounded-xl border border-line-strong/60 bg-raised p-2.5 shadow-raised focus-within:border-accent">
      <DraftNote draft={draft} what="Unsent text" className="px-1" />
      <Textarea
        rows={2}
        aria-label="Post to the board"
        placeholder={PLACEHOLDERS[channel]}
        className="field-sizing-content max-h-60 min-h-10 resize-none rounded-none border-0 bg-transparent px-1 py-0 text-base"
        value={draft.value.text}
        onChange={(event) => draft.change({ text: event.target.value })}
        onKeyDown={onSubmitKey(post)}
      />
      <div className="flex items-center gap-3">
        <Choice
          aria-label="Channel"
          boxClassName="w-auto shrink-0"
          value={channel}
          options={[
            ['plan', 'Directive → #plan'],
            ['questions', 'Answer → #questions'],
          ]}
          onChange={(channel) => draft.change({ channel })}
        />
        <StatusLine error={error} />
        <Button
          variant="primary"
          icon={Send}
          busy={pending}
          disabled={!hasText}
          className="ml-auto"
          // The next words go into the text too.
          onMouseDown={(event) => event.preventDefault()}
          onClick={post}
        >
          Post
        </Button>
      </div>
    </div>
  );
}
