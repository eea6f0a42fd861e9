import { BadgeCheck, BookOpen, GitBranch, Globe, Lock, type LucideIcon, Package, Users } from 'lucide-react';
import type { Skill, SkillPublisher } from '../../../common/skills';
import { Badge } from '../../kit/badge';
import { Picture } from '../../kit/picture';
import { cn } from '../../lib/cn';

const VISIBILITY: Record<string, string> = { private: 'Private', workspace: 'Workspace' };

/** Who can use a skill; nothing for those that come with the app. */
export const visibilityLabel = ({ isBuiltin, visibility }: Pick<Skill, 'isBuiltin' | 'visibility'>): string =>
  isBuiltin ? '' : (VISIBILITY[visibility] ?? 'Public');

const VISIBILITY_ICONS: Record<string, LucideIcon> = { private: Lock, workspace: Users };

export function visibilityIcon({ isBuiltin, visibility }: Pick<Skill, 'isBuiltin' | 'visibility'>) {
  const Icon = isBuiltin ? BookOpen : (VISIBILITY_ICONS[visibility] ?? Globe);
  return <Icon size={14} />;
}

export const CategoryPill = ({ children }: { children: string }) => (
  <Badge className="border border-line bg-transparent">{children}</Badge>
);

/** Where an imported skill comes from. */
export function SkillSourceBadge({ provider }: { provider: string | null | undefined }) {
  if (!provider) return null;
  if (provider === 'github') return <Badge icon={GitBranch}>GitHub</Badge>;
  return provider === 'upload' ? <Badge icon={Package}>Upload</Badge> : <Badge>Imported</Badge>;
}

/** Two letters that stand for a name. */
function initials(name: string): string {
  const [first, second] = name.trim().split(/\s+/);
  if (!first) return '?';
  return (second ? first.charAt(0) + second.charAt(0) : first.slice(0, 2)).toUpperCase();
}

interface Props {
  publisher: Pick<SkillPublisher, 'name' | 'avatarUrl' | 'verified'> | null | undefined;
  size?: number;
  className?: string;
}

/** Who a skill comes from. */
export function PublisherMark({ publisher, size = 28, className }: Props) {
  const name = publisher?.name.trim();
  return (
    <span
      title={name || 'Skill'}
      style={{ width: size, height: size }}
      className={cn('relative inline-flex shrink-0', className)}
    >
      <Picture
        src={publisher?.avatarUrl}
        loading="lazy"
        className="size-full rounded-md"
        fallback={
          <span className="flex size-full items-center justify-center rounded-md border border-line bg-surface text-2xs font-medium text-muted">
            {name ? initials(name) : <BookOpen size={Math.round(0.45 * size)} />}
          </span>
        }
      />
      {publisher?.verified && (
        <BadgeCheck
          size={12}
          strokeWidth={2}
          aria-label="Verified"
          className="absolute -right-1 -bottom-1 rounded-full bg-raised text-accent"
        />
      )}
    </span>
  );
}
