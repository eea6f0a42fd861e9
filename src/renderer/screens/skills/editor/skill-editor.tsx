import { Activity, useState } from 'react';
import type { Skill, SkillCatalog } from '../../../../common/skills';
import { fetchSkillCatalog } from '../../../api/skills';
import { Banner } from '../../../kit/banner';
import { Button } from '../../../kit/button';
import { LoadError } from '../../../kit/load-error';
import { Spinner } from '../../../kit/spinner';
import { Tabs } from '../../../kit/tabs';
import { useResource } from '../../../lib/resource';
import { useOrgs } from '../../../state/orgs-store';
import { DraftNote, LeftBehind } from '../../../widgets/drafts/draft-note';
import { type EditorCallbacks, EditorHeader } from './editor-header';
import { SkillContents } from './skill-contents';
import { SkillOverview } from './skill-overview';
import { type SkillEditing, useSkillDraft } from './use-skill-draft';

interface Props extends EditorCallbacks {
  /** None for a new skill. Another skill takes another `key`. */
  skillId?: Skill['id'];
  org: string;
}

/** Shows one skill, or a new one, and lets whoever may change it. It fills a column. */
export function SkillEditor({ skillId, org, ...callbacks }: Props) {
  const editing = useSkillDraft(skillId, org);
  const catalog = useResource(editing.org, fetchSkillCatalog).data;
  const { error, loading, reload } = editing.stored;
  if (error && !editing.skill) {
    return (
      <>
        <LoadError message={error} onRetry={reload} />
        {callbacks.onCancel && (
          <Button className="self-start" onClick={callbacks.onCancel}>
            Cancel
          </Button>
        )}
        {skillId && <LeftBehind place={`skill:${skillId}`} />}
      </>
    );
  }
  if (skillId && loading) {
    return <Spinner className="justify-center rounded-lg border border-line bg-surface py-16">Loading skill…</Spinner>;
  }
  // A new one may turn to another workspace under its writer's hands, as when its team is lost.
  const key = skillId && editing.org;
  return <OpenSkill key={key} editing={editing} catalog={catalog} isElsewhere={editing.org !== org} {...callbacks} />;
}

interface OpenProps extends EditorCallbacks {
  editing: SkillEditing;
  catalog: SkillCatalog | null;
  /** The window has gone on to another workspace. */
  isElsewhere: boolean;
}

function OpenSkill({ editing, catalog, isElsewhere, ...callbacks }: OpenProps) {
  const { skill, draft, error, org } = editing;
  const [view, setView] = useState(skill ? 'overview' : 'contents');
  const team = useOrgs().find(({ id }) => id === org);
  const tabs = [
    { id: 'overview', label: 'Overview' },
    { id: 'contents', label: `Contents · ${draft.files.length}` },
  ];
  return (
    <>
      <EditorHeader editing={editing} {...callbacks} />
      <div>
        <Tabs label="Skill" tabs={tabs} active={view} onChange={setView} />
      </div>
      {isElsewhere && (
        <Banner tone="info">
          This draft stays in {org === 'personal' ? 'your personal workspace' : (team?.name ?? 'its workspace')}, where
          you opened it.
        </Banner>
      )}
      <DraftNote
        draft={editing.unsaved}
        saved={skill?.files?.map(({ path, content }) => `${path}\n\n${content}`).join('\n\n')}
      />
      {error && <Banner tone="danger">{error}</Banner>}
      <Activity mode={view === 'overview' ? 'visible' : 'hidden'}>
        <SkillOverview editing={editing} catalog={catalog} />
      </Activity>
      <Activity mode={view === 'contents' ? 'visible' : 'hidden'}>
        <SkillContents editing={editing} />
      </Activity>
    </>
  );
}
