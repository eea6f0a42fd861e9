import { withoutEscapes } from '../../../common/markdown-escapes';
import { Button } from '../../kit/button';
import { changeRoomDraft, type RoomText, takeUp, writtenIn } from '../context/drafts';
import { type MentionOption, recipientsOf } from '../context/mentions';
import { ReturnNotes } from '../context/refusal-note';
import { TaggedChips } from './tagged-chips';

interface Props {
  /** Whose draft they wait in. */
  draftKey: string;
  texts: readonly RoomText[];
  options: readonly MentionOption[];
  isMarkdown: boolean;
  /** One of them stands in the composer now. */
  onTaken: () => void;
}

/** What has come back: why, for whom it is, and the way to send it after all. */
export function WaitingTexts({ draftKey, texts, options, isMarkdown, onTaken }: Props) {
  if (texts.length === 0) return null;
  return (
    <ul aria-label="Unsent texts" className="mb-2 flex max-h-[22vh] flex-col gap-2 overflow-y-auto">
      {texts.map((each, index) => {
        const { text } = writtenIn(each);
        const tagged = recipientsOf(each.text, options, each.meant);
        return (
          <li key={each.notes[0]?.id ?? index} className="flex shrink-0 flex-col gap-1">
            <ReturnNotes
              notes={each.notes}
              onRead={(notes) =>
                changeRoomDraft(draftKey, ({ waiting }) => ({
                  waiting: waiting.map((other) => (other === each ? { ...each, notes } : other)),
                }))
              }
            />
            <div className="flex items-center gap-2 rounded-md border border-line bg-surface py-1.5 pr-1.5 pl-2.5 text-sm">
              {tagged.length > 0 && <TaggedChips tagged={tagged} />}
              <p className="min-w-0 flex-1 truncate text-secondary">{isMarkdown ? withoutEscapes(text) : text}</p>
              <Button
                size="sm"
                onClick={() => {
                  takeUp(draftKey, each);
                  onTaken();
                }}
              >
                Edit
              </Button>
            </div>
          </li>
        );
      })}
    </ul>
  );
}
