import type { ComponentProps, ReactNode } from 'react';
import { AttachmentList } from '../../content/files/attachments';
import { cn } from '../../lib/cn';
import type { MentionOption } from '../context/mentions';
import { TaggedChips } from './tagged-chips';
import { InstantToolChips } from './tools/instant-tool-chips';
import { SkillChips } from './tools/skill-chips';

interface Head extends Pick<ComponentProps<typeof AttachmentList>, 'files' | 'onRemove'> {
  /** Whom the text mentions. */
  tagged: readonly MentionOption[];
  banner: ReactNode;
  /** Below the banner. */
  note: ReactNode;
  /** Null where there are none. */
  skills: ComponentProps<typeof SkillChips> | null;
  tools: ComponentProps<typeof InstantToolChips> | null;
  hasText: boolean;
  compact: boolean;
}

/** What stands in the box above the text; null without anything. */
export function composerHead({ tagged, banner, note, files, onRemove, skills, tools, hasText, compact }: Head) {
  const isBegun = hasText || tagged.length > 0 || Boolean(banner) || files.length > 0;
  // Until there is something to send, a compact box keeps to its one line.
  if (compact && !isBegun) return null;
  const hasChips = skills !== null || tools !== null;
  if (!(banner || note || hasChips || tagged.length + files.length > 0)) return null;
  return (
    // It scrolls when there is much of it, so that the conversation keeps its place. The margin is for the buttons on the
    // corners of files and chips, and for what can be clicked around a box.
    <div
      className={cn(
        '-mx-1.5 -mt-2 -mb-1.5 flex flex-col gap-2 overflow-y-auto px-1.5 pt-2 pb-1.5',
        compact ? 'max-h-[14vh]' : 'max-h-[22vh]',
      )}
    >
      {tagged.length > 0 && <TaggedChips tagged={tagged} />}
      {banner}
      {note}
      <AttachmentList compact files={files} onRemove={onRemove} />
      {hasChips && (
        <div className="flex flex-wrap gap-2 pt-1.5">
          {skills && <SkillChips {...skills} />}
          {tools && <InstantToolChips {...tools} />}
        </div>
      )}
    </div>
  );
}
