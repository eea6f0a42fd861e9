import { Import, Plus } from 'lucide-react';
import { useState } from 'react';
import { fetchSkill, fetchSkillCatalog, fetchSkills } from '../../api/skills';
import { Button } from '../../kit/button';
import { ButtonLink } from '../../kit/button-link';
import { LoadError } from '../../kit/load-error';
import { PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageHeader } from '../../kit/page-header';
import { PageLoading } from '../../kit/page-loading';
import { useResource } from '../../lib/resource';
import { useChoice } from '../../lib/use-choice';
import { Link, useRouter } from '../../navigation/router';
import { useAuth } from '../../state/auth';
import { useOrgs } from '../../state/orgs-store';
import { LeftInList } from '../../widgets/drafts/left-in-list';
import { SkillImportDialog } from './import/skill-import-dialog';
import { skillsHref } from './labels';
import { SkillBrowser } from './list/skill-browser';
import { FIRST_VIEW } from './list/skill-view';
import { SkillsFrame } from './skills-frame';

export function SkillsScreen() {
  const { user, loading } = useAuth();
  if (loading) return <PageLoading>Loading…</PageLoading>;
  if (user) return <SkillsFrame>{(org) => <SkillsBody org={org} />}</SkillsFrame>;
  return (
    <div className="flex h-full flex-col items-center justify-center gap-2 text-muted">
      <p>Sign in to use the skills repository.</p>
      <Link href="/login?redirect=/skills" className="text-accent-text hover:underline">
        Sign in
      </Link>
    </div>
  );
}

function SkillsBody({ org }: { org: string }) {
  const router = useRouter();
  const orgs = useOrgs();
  const { data, error, reload } = useResource(org, () => Promise.all([fetchSkills({ org }), fetchSkillCatalog(org)]));
  const [skills = null, catalog = null] = data ?? [];
  const [view, setView] = useChoice('view', FIRST_VIEW);
  const [isImporting, setImporting] = useState(false);
  return (
    <div className={PAGE_COLUMN_CLASS}>
      <PageHeader
        title="Skills"
        description="Reusable instructions for your agents. Browse by company or category, import from GitHub, and attach a skill from the composer."
        actions={
          <>
            <ButtonLink href={skillsHref(org, 'new')} icon={Plus}>
              New skill
            </ButtonLink>
            <Button variant="primary" icon={Import} onClick={() => setImporting(true)}>
              Import
            </Button>
          </>
        }
      />
      <LeftInList
        kind="skill"
        listed={orgs.length > 0 ? skills : null}
        ask={(id) => Promise.any(orgs.map((team) => fetchSkill(id, team.id)))}
      />
      {error ? (
        <LoadError message={error} onRetry={reload} />
      ) : (
        <SkillBrowser
          org={org}
          skills={skills}
          catalog={catalog}
          view={view}
          onChange={(change) => setView({ ...view, ...change })}
        />
      )}
      <SkillImportDialog
        open={isImporting}
        org={org}
        catalog={catalog}
        onClose={() => setImporting(false)}
        onImported={({ id }) => router.push(skillsHref(org, id))}
      />
    </div>
  );
}
