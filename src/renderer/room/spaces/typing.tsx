import { useMemo } from 'react';
import type { SpaceTyper } from '../../../common/room-events';
import { cn } from '../../lib/cn';
import { andOthers } from '../composer/typing-indicator';
import { useRoomContext } from '../context/room-context';

/** Who else is typing in the room's spaces. */
export function useSpaceTyping(): SpaceTyper[] {
  const { spaceTypists, mySocketId } = useRoomContext();
  return useMemo(() => spaceTypists.filter(({ socketId }) => socketId !== mySocketId), [spaceTypists, mySocketId]);
}

const typingText = (names: string[]): string => (names[0] ? `${andOthers(names)} typing` : '');

const formatSpaceTyping = (typists: readonly SpaceTyper[]): string =>
  typingText([...new Set(typists.map(({ name }) => name))]);

export const TypingDots = ({ className }: { className?: string }) => (
  <span aria-hidden className={cn('inline-flex shrink-0 items-center gap-0.5 text-faint', className)}>
    {[0, 150, 300].map((animationDelay) => (
      <span
        key={animationDelay}
        className="size-1 animate-bounce rounded-full bg-current"
        style={{ animationDelay: `${animationDelay}ms` }}
      />
    ))}
  </span>
);

/** For a row of the side panel: first names only. */
export function TypingLine({ names }: { names: readonly string[] }) {
  const distinct = [...new Set(names.map((name) => name.trim()).filter(Boolean))];
  const text = typingText(distinct.map((name) => name.split(' ')[0]!));
  if (!text) return null;
  return (
    <span className="flex min-w-0 items-center gap-1 text-xs text-accent-text">
      <span className="truncate">{text}</span>
      <TypingDots className="text-current" />
    </span>
  );
}

/** Under the posts of the top level, or of one thread. It reads the list itself, so that typing renders nothing else. */
export function SpaceTypingRow({ threadId }: { threadId?: string }) {
  const text = formatSpaceTyping(useSpaceTyping().filter((typist) => (typist.threadId ?? undefined) === threadId));
  // It stands in the margin below the posts, which don't move when somebody begins to type.
  return (
    <p aria-live="polite" className="-mb-5 flex h-5 shrink-0 items-center gap-2 pl-12 text-xs text-muted">
      {text && (
        <>
          <TypingDots />
          <span className="truncate">{text}…</span>
        </>
      )}
    </p>
  );
}
