import { Plus } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { ChevronIcon } from '../../kit/chevron-icon';
import { IconButton } from '../../kit/icon-button';
import { cn } from '../../lib/cn';
import { type PanelSectionId, readCollapsed, writeCollapsed } from './panel-layout';

export const SECTION_TOGGLE_CLASS =
  'flex h-7 min-w-0 flex-1 items-center gap-1.5 rounded-md px-2 text-2xs font-medium tracking-[0.06em] whitespace-nowrap text-muted uppercase transition-colors duration-(--time-hover) hover:text-ink';

interface Props {
  id: PanelSectionId;
  title: string;
  count?: number;
  /** A line under the header. */
  hint?: string;
  /** What comes and goes stands in the header itself, so that the rows never move under the pointer. */
  status?: ReactNode;
  onAdd?: () => void;
  addLabel?: string;
  /** Stands for the rows while they are folded away. */
  badge?: ReactNode;
  children: ReactNode;
}

/** A group of the side panel. Folded in one room, it is folded in all. */
export function PanelSection({ id, title, count, hint, status, onAdd, addLabel, badge, children }: Props) {
  const [isOpen, setOpen] = useState(() => readCollapsed()[id] !== true);
  const toggle = () => {
    writeCollapsed(id, isOpen);
    setOpen(!isOpen);
  };
  const add = () => {
    // What it opens stands among the rows.
    if (!isOpen) toggle();
    onAdd?.();
  };
  return (
    <section aria-label={title} data-section={id} className="flex flex-col gap-px py-1.5">
      <div className="group/section relative flex items-center">
        <button type="button" aria-expanded={isOpen} onClick={toggle} className={SECTION_TOGGLE_CLASS}>
          <ChevronIcon expanded={isOpen} size={12} sideways className="text-muted" />
          {title}
          {count ? <span className="text-faint tabular-nums">{count}</span> : null}
          <span
            className={cn(
              'ml-auto flex truncate text-xs font-normal tracking-normal text-success-text normal-case',
              // At the edge, like the badges of the rows, until the button comes.
              onAdd && 'group-hover/section:mr-6 group-has-focus-visible/section:mr-6 @max-2xl/room:mr-6',
            )}
          >
            {isOpen ? status : badge}
          </span>
        </button>
        {onAdd && (
          <IconButton
            icon={Plus}
            size="sm"
            label={addLabel ?? `Add to ${title}`}
            onClick={add}
            className="absolute right-0 group-hover/section:opacity-100 focus-visible:opacity-100 @2xl/room:opacity-0"
          />
        )}
      </div>
      {isOpen && hint && <p className="-mt-1 truncate pb-1 pl-6.5 text-2xs text-faint">{hint}</p>}
      {isOpen && children}
    </section>
  );
}
