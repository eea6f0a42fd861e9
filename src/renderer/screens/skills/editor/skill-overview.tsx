import { Pencil } from 'lucide-react';
import { useState } from 'react';
import type { SkillCatalog } from '../../../../common/skills';
import { Button } from '../../../kit/button';
import { Input } from '../../../kit/input';
import { Label } from '../../../kit/label';
import { timeAgo } from '../../../lib/time-ago';
import { visibilityLabel } from '../../../widgets/skills/skill-badges';
import { CategorySelect, SourceLink, TagList, VisibilitySelect } from '../skill-fields';
import { tagsOf } from './draft';
import type { SkillEditing } from './use-skill-draft';

interface Props {
  editing: SkillEditing;
  catalog: SkillCatalog | null;
}

/** Of a stored skill these are its saved values, not the draft's. */
const factsOf = ({ skill, draft }: SkillEditing, catalog: SkillCatalog | null) => ({
  Visibility: visibilityLabel(skill ?? { isBuiltin: false, visibility: draft.visibility }) || 'Built-in',
  Files: draft.files.length,
  Attached: skill?.installCount ?? 0,
  Updated: skill ? timeAgo(skill.updatedAt) : 'Not saved',
  'Created by': skill?.createdByLabel ?? (skill?.isBuiltin ? 'Nuvra' : 'You'),
  Category: skill?.category || catalog?.categories.find(({ id }) => id === draft.categoryId)?.name || 'Other',
});

export function SkillOverview({ editing, catalog }: Props) {
  const { skill, draft, canEdit } = editing;
  const [isFormOpen, setFormOpen] = useState(!skill);
  return (
    <div className="min-h-0 space-y-3 overflow-y-auto">
      <section className="flex flex-col gap-2 rounded-lg border border-line bg-surface p-4">
        {canEdit && isFormOpen ? (
          <DetailsForm editing={editing} catalog={catalog} onDone={() => setFormOpen(false)} />
        ) : (
          <>
            <div className="flex items-start gap-4">
              <p dir="auto" className="min-w-0 flex-1 break-words text-secondary">
                {draft.description || skill?.description || 'No description yet.'}
              </p>
              {canEdit && (
                <Button size="sm" icon={Pencil} className="-my-1" onClick={() => setFormOpen(true)}>
                  Edit details
                </Button>
              )}
            </div>
            <TagList tags={tagsOf(draft)} />
          </>
        )}
      </section>
      <dl className="grid grid-cols-3 gap-px overflow-hidden rounded-lg border border-line bg-line">
        {Object.entries(factsOf(editing, catalog)).map(([name, value]) => (
          <div key={name} className="bg-surface px-4 py-3">
            <dt className="text-xs text-muted">{name}</dt>
            <dd className="truncate font-medium text-ink tabular-nums">{value}</dd>
          </div>
        ))}
      </dl>
      {skill?.sourceName && (
        <p className="flex flex-wrap items-center gap-x-2 px-4 text-sm text-muted">
          <span className="min-w-0 break-words">
            {skill.sourceName}
            {skill.sourceRef && ` · ${skill.sourceRef}`}
          </span>
          {skill.sourceCommit && <code className="font-mono">{skill.sourceCommit.slice(0, 8)}</code>}
          <SourceLink href={skill.sourceUrl}>View source</SourceLink>
        </p>
      )}
    </div>
  );
}

function DetailsForm({ editing: { draft, change }, catalog, onDone }: Props & { onDone: () => void }) {
  return (
    <>
      <div className="-mt-1 flex items-center justify-between">
        <Label>Edit details</Label>
        <Button size="sm" onClick={onDone}>
          Done
        </Button>
      </div>
      <Input
        aria-label="Description"
        placeholder="One-line description: when should the agent use this?"
        value={draft.description}
        onChange={(event) => change({ description: event.target.value })}
      />
      <div className="grid grid-cols-2 gap-2">
        <CategorySelect
          aria-label="Category"
          catalog={catalog}
          noneLabel="Category"
          value={draft.categoryId}
          onChange={(categoryId) => change({ categoryId })}
        />
        <VisibilitySelect
          aria-label="Visibility"
          publicLabel="Public — everyone on Nuvra"
          value={draft.visibility}
          onChange={(visibility) => change({ visibility })}
        />
      </div>
      <Input
        aria-label="Tags"
        placeholder="Tags, comma separated"
        value={draft.tags}
        onChange={(event) => change({ tags: event.target.value })}
      />
    </>
  );
}
