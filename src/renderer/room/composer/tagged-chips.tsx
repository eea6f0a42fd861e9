import type { MentionOption } from '../context/mentions';
import { MentionFace } from './mention-face';

/** Whom the draft mentions. */
export const TaggedChips = ({ tagged }: { tagged: readonly MentionOption[] }) => (
  <div className="flex flex-wrap gap-1.5">
    {tagged.map((option) => (
      <span
        key={option.id}
        className="inline-flex h-7 items-center gap-1.5 rounded-full bg-control pr-2.5 pl-1 text-sm text-secondary"
      >
        <MentionFace option={option} size={22} />
        <span className="max-w-36 truncate">{option.label}</span>
      </span>
    ))}
  </div>
);
