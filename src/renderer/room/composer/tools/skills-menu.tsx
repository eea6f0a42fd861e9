import { useEffect, useState } from 'react';
import { type AttachedSkill, type Skill, skillMatches } from '../../../../common/skills';
import {
  type AgentSkill,
  attachSkillToAgent,
  detachSkillFromAgent,
  fetchSkills,
  pinSkillTo,
} from '../../../api/skills';
import { Badge } from '../../../kit/badge';
import { Button } from '../../../kit/button';
import { Toggle } from '../../../kit/toggle';
import { counted } from '../../../lib/counted';
import { type Resource, useResource } from '../../../lib/resource';
import { useActions } from '../../../lib/use-action';
import { Link } from '../../../navigation/router';
import { PublisherMark, visibilityLabel } from '../../../widgets/skills/skill-badges';
import { ComposerPanel } from './composer-panel';
import { PanelNote } from './panel-note';
import type { SkillOwner } from './use-agent-skills';

const GROUPS = ['Built-in by Nuvra', 'Your skills', 'Workspace', 'Public'] as const;

/** Of a larger group the rest is found by searching; what is attached always shows. */
const MAX_GROUP_ROWS = 25;

/** The heading that a skill stands under. */
function groupFor({ isBuiltin, isMine, visibility }: Pick<Skill, 'isBuiltin' | 'isMine' | 'visibility'>) {
  if (isBuiltin) return 'Built-in by Nuvra';
  if (isMine) return 'Your skills';
  return visibility === 'workspace' ? 'Workspace' : 'Public';
}

interface Props extends SkillOwner {
  attached: Resource<AttachedSkill[]>;
  onClose: () => void;
}

/** The workspace's skills, to be attached to one agent. */
export function SkillsMenu({ roomId, agentId, orgId, attached, onClose }: Props) {
  const [search, setSearch] = useState('');
  const repository = useResource(orgId ?? '', () => fetchSkills({ org: orgId }));
  const { run, pending, error } = useActions(`${roomId}/${agentId}`);
  const { reload } = attached;
  useEffect(() => void reload(), [reload]);

  const change = (skillId: string, act: (target: AgentSkill) => Promise<AttachedSkill[]>, fallback: string) =>
    run(
      skillId,
      fallback,
      () => act({ roomId, agentId, skillId, org: orgId }),
      (next) => attached.update(() => next),
    );

  const pinOf = ({ id }: Skill) => attached.data?.find(({ skill }) => skill.id === id);
  const isLoading = repository.loading || attached.loading;
  const shown = (repository.data ?? []).filter((skill) => skillMatches(skill, { q: search }));
  return (
    <ComposerPanel
      title="Skills"
      description="Attached skills are pinned. The agent reads that revision until you update it."
      closeLabel="Close skills"
      onClose={onClose}
      search={search}
      onSearch={setSearch}
      searchPlaceholder="Search skills"
      error={error || repository.error || attached.error}
      footer={
        <Link
          href={orgId ? `/skills?org=${encodeURIComponent(orgId)}` : '/skills'}
          onClick={onClose}
          className="text-sm text-accent-text hover:underline"
        >
          Discover, import, or manage skills →
        </Link>
      }
    >
      {isLoading && <PanelNote busy>Loading skills…</PanelNote>}
      {!isLoading && repository.data && shown.length === 0 && (
        <PanelNote>No skills match. Create one in the skills repository.</PanelNote>
      )}
      {!isLoading &&
        GROUPS.map((group) => {
          const all = shown.filter((skill) => groupFor(skill) === group);
          const skills = all.filter((skill, index) => index < MAX_GROUP_ROWS || pinOf(skill));
          return (
            skills.length > 0 && (
              <section key={group} aria-label={group}>
                <h3 className="px-2 pt-2 pb-1 text-2xs font-medium tracking-[0.06em] text-muted uppercase">{group}</h3>
                {skills.map((skill) => (
                  <SkillRow
                    key={skill.id}
                    skill={skill}
                    pin={pinOf(skill)}
                    busy={pending.includes(skill.id)}
                    onToggle={(on) =>
                      change(skill.id, on ? attachSkillToAgent : detachSkillFromAgent, 'Couldn’t update the skill')
                    }
                    onUpdate={(revision) => change(skill.id, pinSkillTo(revision), 'Couldn’t update the pin')}
                  />
                ))}
                {all.length > skills.length && (
                  <PanelNote>{(all.length - skills.length).toLocaleString()} more. Search to find them.</PanelNote>
                )}
              </section>
            )
          );
        })}
    </ComposerPanel>
  );
}

interface RowProps {
  skill: Skill;
  pin: AttachedSkill | undefined;
  busy: boolean;
  onToggle: (on: boolean) => void;
  onUpdate: (revision: number) => void;
}

function SkillRow({ skill, pin, busy, onToggle, onUpdate }: RowProps) {
  const { name, description, category, fileCount, publisher, isBuiltin } = skill;
  const label = visibilityLabel(skill);
  const source = publisher?.name || (isBuiltin ? 'Nuvra' : 'Workspace');
  const hasUpdate = pin !== undefined && pin.latestRevision > pin.pinnedRevision;
  return (
    <div className="flex items-start gap-2.5 rounded-sm px-2 py-2 hover:bg-control/50">
      <PublisherMark publisher={publisher} size={24} />
      <div className="min-w-0 flex-1 text-sm text-muted">
        <p className="flex items-center gap-1.5 text-base text-ink">
          <span className="truncate font-medium">{name}</span>
          {label && <Badge>{label}</Badge>}
        </p>
        <p className="truncate text-xs">{category ? `${source} · ${category}` : source}</p>
        <p className="line-clamp-2">{description || counted(fileCount, 'Markdown file')}</p>
        {pin && (
          <p className="text-xs text-accent-text">
            Pinned v{pin.pinnedRevision}
            {hasUpdate && ` · v${pin.latestRevision} available`}
          </p>
        )}
      </div>
      {hasUpdate && (
        <Button size="sm" disabled={busy} onClick={() => onUpdate(pin.latestRevision)}>
          Update
        </Button>
      )}
      <Toggle
        checked={pin !== undefined}
        disabled={busy}
        label={pin ? `Detach ${name}` : `Attach ${name}`}
        onChange={onToggle}
      />
    </div>
  );
}
