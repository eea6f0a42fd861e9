import type { MemoryKind } from '../../../common/memory';
import { KIND_META } from './memory-badges';

interface Props {
  kind: MemoryKind;
  chosen: boolean;
  withIcon?: boolean;
  onClick: () => void;
}

/** A kind to choose or to filter by. */
export function KindChip({ kind, chosen, withIcon, onClick }: Props) {
  const { label, hint, color, background, icon: Icon } = KIND_META[kind];
  return (
    <button
      type="button"
      title={hint}
      aria-pressed={chosen}
      onClick={onClick}
      className="inline-flex h-7 items-center gap-1.5 rounded-md border border-line bg-surface px-2 text-sm text-secondary transition-colors duration-(--time-hover) hover:border-line-strong"
      style={chosen ? { color, background, borderColor: color } : undefined}
    >
      {withIcon && <Icon size={14} />}
      {label}
    </button>
  );
}
