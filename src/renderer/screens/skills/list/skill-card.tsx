/*
 * Draws one skill as a card that links to its page in the given workspace. The card has a fixed
 * height, shared with the grid through `CARD_HEIGHT`, so its texts are cut to fit and its lower
 * rows are pushed to the bottom. Details that are missing leave no gap, except that an empty
 * description is replaced by a sentence.
 */
import { Users } from 'lucide-react';
import { memo } from 'react';
import type { Skill } from '../../../../common/skills';
import { counted } from '../../../lib/counted';
import { timeAgo } from '../../../lib/time-ago';
import { Link } from '../../../navigation/router';
import {
  CategoryPill,
  PublisherMark,
  SkillSourceBadge,
  visibilityIcon,
  visibilityLabel,
} from '../../../widgets/skills/skill-badges';
import { skillsHref } from '../labels';

/** In pixels. All are alike, so that a long list knows its height without drawing them. */
export const CARD_HEIGHT = 178;

/**
 * With `memo`, a card is drawn again only when its skill object or workspace changes. This pays
 * off because sorting and filtering pass on the same objects and do not copy them.
 */
export const SkillCard = memo(function SkillCard({ skill, org }: { skill: Skill; org: string }) {
  const { name, description, category, publisher, license, installCount, createdByLabel } = skill;
  // When this is empty, the card shows no visibility icon.
  const visibility = visibilityLabel(skill);
  // The publisher wins even for a built-in skill; without one, the skill is either built in or
  // credited to the workspace.
  const from = publisher?.name ?? (skill.isBuiltin ? 'Nuvra' : 'Your workspace');
  // Anything added here has to fit into `CARD_HEIGHT`, since the content cannot stretch the card.
  // An install count of zero is left out.
  return (
    <Link
      href={skillsHref(org, skill.id)}
      style={{ height: CARD_HEIGHT }}
      className="flex flex-col gap-2 rounded-lg border border-line bg-surface p-4 transition-colors duration-(--time-hover) hover:border-line-strong"
    >
      <div className="flex items-center gap-2.5">
        <PublisherMark publisher={publisher} size={32} />
        <div className="min-w-0 flex-1">
          <h3 dir="auto" className="truncate font-medium text-ink">
            {name}
          </h3>
          <p className="truncate text-xs text-muted">{category ? `${from} · ${category}` : from}</p>
        </div>
        {visibility && (
          <span role="img" aria-label={visibility} title={visibility} className="mt-0.5 self-start text-muted">
            {visibilityIcon(skill)}
          </span>
        )}
      </div>
      <p dir="auto" className="line-clamp-2 text-sm break-words text-secondary">
        {description || 'No description'}
      </p>
      <div className="mt-auto flex items-center gap-1.5">
        {category && <CategoryPill>{category}</CategoryPill>}
        <SkillSourceBadge provider={skill.sourceProvider} />
        {license && <span className="truncate text-xs text-muted">{license}</span>}
      </div>
      <div className="mt-1 flex items-center gap-2.5 text-xs whitespace-nowrap text-muted tabular-nums">
        <span>{counted(skill.fileCount, 'file')}</span>
        {installCount > 0 && (
          <span className="flex items-center gap-1">
            <Users size={12} />
            {installCount} attached
          </span>
        )}
        {createdByLabel && <span className="truncate">by {createdByLabel}</span>}
        <span className="ml-auto">{timeAgo(skill.updatedAt)}</span>
      </div>
    </Link>
  );
});
