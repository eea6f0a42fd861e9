import { type ReactNode, useEffect } from 'react';
import { usePathname } from '../../api/tab-nav';
import { Breadcrumb } from '../../kit/breadcrumb';
import { FullHeightColumn } from '../../kit/full-height-column';
import { useRouter } from '../../navigation/router';
import { useAuth } from '../../state/auth';
import { skillsHref } from './labels';
import { SkillsFrame } from './skills-frame';

/** The page around the editor: a column of the tab's height under a breadcrumb. */
export function EditorPage({ name, children }: { name: string; children: (org: string) => ReactNode }) {
  const { user, loading } = useAuth();
  const router = useRouter();
  const pathname = usePathname();
  useEffect(() => {
    if (!loading && !user) router.replace(`/login?redirect=${encodeURIComponent(pathname)}`);
  }, [loading, user, router, pathname]);
  if (!user) return null;
  return (
    <SkillsFrame>
      {(org) => (
        <FullHeightColumn>
          <Breadcrumb chevrons crumbs={[{ label: 'Skills', href: skillsHref(org) }, { label: name }]} />
          <div className="flex min-h-0 flex-1 flex-col gap-3">{children(org)}</div>
        </FullHeightColumn>
      )}
    </SkillsFrame>
  );
}
