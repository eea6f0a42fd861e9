import { withoutEscapes } from '../../../common/markdown-escapes';
import { counted } from '../../lib/counted';
import { WAITING_TEXT_CLASS, WaitingTexts } from '../../widgets/drafts/waiting-texts';
import { useRoomDraft, writtenIn } from '../context/drafts';
import { type MentionOption, recipientsOf } from '../context/mentions';
import { TaggedChips } from './tagged-chips';

interface Props extends Pick<TextProps, 'options' | 'isMarkdown'> {
  draftKey: string;
  onTaken: () => void;
}

/** The messages that have come back to a composer in which another one was begun. */
export const WaitingMessages = ({ draftKey, onTaken, ...props }: Props) => (
  <WaitingTexts draftKey={draftKey} onTaken={onTaken} textAt={(place) => <Text place={place} {...props} />} />
);

interface TextProps {
  place: string;
  /** Whom a text may mention. */
  options?: readonly MentionOption[];
  isMarkdown?: boolean;
}

const NOBODY: readonly MentionOption[] = [];

function Text({ place, options = NOBODY, isMarkdown }: TextProps) {
  const { value } = useRoomDraft(place);
  const { text, attachmentIds, docIds } = writtenIn(value);
  const attached = attachmentIds.length + docIds.length;
  const tagged = recipientsOf(value.text, options, value.meant);
  return (
    <>
      {tagged.length > 0 && <TaggedChips tagged={tagged} />}
      <p dir="auto" className={WAITING_TEXT_CLASS}>
        {isMarkdown ? withoutEscapes(text) : text}
      </p>
      {attached > 0 && <span className="shrink-0 text-xs text-muted">{counted(attached, 'attachment')}</span>}
    </>
  );
}
