/*
 * Small skill controls: two selects that bring their own options, a list of tags and a link to a
 * source.
 */
import { ExternalLink } from 'lucide-react';
import type { SkillCatalog, SkillVisibility } from '../../../common/skills';
import { Choice, type ChoiceProps } from '../../kit/choice';
import { Link } from '../../navigation/router';

/**
 * Callers cannot pass options, because each select builds its own.
 */
type Props<V extends string> = Omit<ChoiceProps<V>, 'options'>;

/**
 * The empty string is the value for no category. Until the catalog has loaded, that is the one
 * option on offer.
 */
export const CategorySelect = ({
  catalog,
  noneLabel,
  ...rest
}: Props<string> & { catalog: SkillCatalog | null; noneLabel: string }) => (
  <Choice
    empty={noneLabel}
    options={[['', noneLabel], ...(catalog?.categories ?? []).map(({ id, name }) => [id, name] as const)]}
    {...rest}
  />
);

/**
 * The wording for public is left to the caller.
 */
export const VisibilitySelect = ({ publicLabel, ...rest }: Props<SkillVisibility> & { publicLabel: string }) => (
  <Choice
    options={[
      ['private', 'Private — only you'],
      ['workspace', 'Workspace — your team'],
      ['public', publicLabel],
    ]}
    {...rest}
  />
);

/**
 * Repeated tags are dropped, since the tag serves as the React key and keys must be unique.
 */
export function TagList({ tags }: { tags: string[] }) {
  if (tags.length === 0) return null;
  return (
    <ul aria-label="Tags" className="flex flex-wrap gap-x-2.5 gap-y-1 text-sm text-muted">
      {[...new Set(tags)].map((tag) => (
        <li key={tag} className="min-w-0 break-words">
          #{tag}
        </li>
      ))}
    </ul>
  );
}

/**
 * Without an address nothing is drawn, so callers need not check first.
 */
export function SourceLink({ href, children }: { href: string | undefined; children: string }) {
  if (!href) return null;
  return (
    <Link href={href} className="inline-flex h-7 shrink-0 items-center gap-1 text-sm text-accent-text hover:underline">
      {children}
      <ExternalLink size={12} />
    </Link>
  );
}
