import { ExternalLink } from 'lucide-react';
import type { ComponentProps } from 'react';
import type { SkillCatalog, SkillVisibility } from '../../../common/skills';
import { Select } from '../../kit/select';
import { Link } from '../../navigation/router';

type Choice<Value> = Omit<ComponentProps<typeof Select>, 'value' | 'onChange'> & {
  value: Value;
  onChange: (value: Value) => void;
};

export function CategorySelect({
  catalog,
  noneLabel,
  onChange,
  ...rest
}: Choice<string> & { catalog: SkillCatalog | null; noneLabel: string }) {
  return (
    <Select onChange={(event) => onChange(event.target.value)} {...rest}>
      <option value="">{noneLabel}</option>
      {catalog?.categories.map(({ id, name }) => (
        <option key={id} value={id}>
          {name}
        </option>
      ))}
    </Select>
  );
}

export function VisibilitySelect({
  publicLabel,
  onChange,
  ...rest
}: Choice<SkillVisibility> & { publicLabel: string }) {
  return (
    <Select onChange={(event) => onChange(event.target.value as SkillVisibility)} {...rest}>
      <option value="private">Private — only you</option>
      <option value="workspace">Workspace — your team</option>
      <option value="public">{publicLabel}</option>
    </Select>
  );
}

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

export function SourceLink({ href, children }: { href: string | undefined; children: string }) {
  if (!href) return null;
  return (
    <Link href={href} className="inline-flex h-7 shrink-0 items-center gap-1 text-sm text-accent-text hover:underline">
      {children}
      <ExternalLink size={12} strokeWidth={1.75} aria-hidden />
    </Link>
  );
}
