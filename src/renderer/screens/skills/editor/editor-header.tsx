import { useState } from 'react';
import type { Skill } from '../../../../common/skills';
import { Button } from '../../../kit/button';
import { Input } from '../../../kit/input';
import { timeAgo } from '../../../lib/time-ago';
import { CategoryPill, PublisherMark, SkillSourceBadge } from '../../../widgets/skills/skill-badges';
import type { SkillEditing } from './use-skill-draft';

export interface EditorCallbacks {
  /** With the workspace that it was saved in. */
  onSaved?: (skill: Skill, org: string) => void;
  onDeleted?: () => void;
  /** Shows the Cancel button. */
  onCancel?: () => void;
}

export function EditorHeader({ editing, onSaved, onDeleted, onCancel }: EditorCallbacks & { editing: SkillEditing }) {
  const { skill, draft, canEdit, isSaving } = editing;
  const [isArmed, setArmed] = useState(false);
  return (
    <header className="flex items-start gap-2">
      <div className="mr-2 flex min-w-0 flex-1 flex-col gap-1.5">
        {canEdit ? (
          <Input
            aria-label="Skill name"
            placeholder="Skill name"
            autoFocus={!skill}
            value={draft.name}
            onChange={(event) => editing.change({ name: event.target.value })}
            className="-ml-2 truncate border-transparent px-[7px] text-xl font-semibold"
          />
        ) : (
          <h1 className="line-clamp-2 py-[3px] text-xl font-semibold break-words text-ink">{draft.name}</h1>
        )}
        {skill && <SkillLine skill={skill} />}
        {!canEdit && (
          <p className="text-sm text-muted">
            {skill?.isBuiltin
              ? 'Built-in skill from Nuvra — read-only. Attach it from the composer.'
              : 'You can read this skill but not edit it.'}
          </p>
        )}
      </div>
      {onCancel && (
        <Button variant="ghost" onClick={onCancel}>
          Cancel
        </Button>
      )}
      {skill?.canManage && (
        <Button
          variant={isArmed ? 'danger' : 'ghost'}
          // Not where a hand that means to save may slip to.
          className="mr-4"
          disabled={isSaving}
          onClick={() => (isArmed ? editing.remove(onDeleted) : setArmed(true))}
        >
          {isArmed ? 'Confirm delete' : 'Delete'}
        </Button>
      )}
      {canEdit && (
        <Button
          variant="primary"
          busy={isSaving}
          disabled={!draft.name.trim() || editing.unsaved.isOvertaken}
          onClick={() => editing.save(onSaved)}
        >
          {skill ? 'Save' : 'Create skill'}
        </Button>
      )}
    </header>
  );
}

function SkillLine({ skill: { publisher, category, sourceProvider, license, updatedAt } }: { skill: Skill }) {
  return (
    <p className="flex flex-wrap items-center gap-x-2 gap-y-1 text-sm text-muted">
      {publisher && (
        <span className="flex items-center gap-1.5 text-secondary">
          <PublisherMark publisher={publisher} size={20} />
          {publisher.name}
        </span>
      )}
      {category && <CategoryPill>{category}</CategoryPill>}
      <SkillSourceBadge provider={sourceProvider} />
      {license && <span className="max-w-60 truncate">{license}</span>}
      <span>updated {timeAgo(updatedAt)}</span>
    </p>
  );
}
