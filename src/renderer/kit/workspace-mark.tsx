import { PatternTile } from './pattern-tile';
import { Picture } from './picture';

interface Props {
  seed: string;
  label?: string;
  avatarUrl?: string | null;
  size: number;
  radius?: number;
}

/** A workspace's own picture, else the pattern that belongs to its seed. */
export function WorkspaceMark({ seed, label, avatarUrl, size, radius = 10 }: Props) {
  return (
    <Picture
      src={avatarUrl}
      style={{ width: size, height: size, borderRadius: radius }}
      fallback={<PatternTile seed={seed} label={label} size={size} radius={radius} />}
    />
  );
}
