import { ChevronRight } from 'lucide-react';
import { type ReactNode, useEffect } from 'react';
import { usePathname } from '../../api/tab-nav';
import { Link, useRouter } from '../../navigation/router';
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
        <div className="absolute inset-0 mx-auto flex max-w-[1040px] flex-col gap-3 p-5 @3xl:p-8">
          <nav aria-label="Breadcrumb" className="flex items-center gap-1.5 text-ui text-muted">
            <Link href={skillsHref(org)} className="hover:text-ink">
              Skills
            </Link>
            <ChevronRight size={12} strokeWidth={1.75} aria-hidden />
            <span aria-current="page" className="font-medium text-ink">
              {name}
            </span>
          </nav>
          {children(org)}
        </div>
      )}
    </SkillsFrame>
  );
}
