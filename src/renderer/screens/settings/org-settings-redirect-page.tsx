import { useEffect } from 'react';
import { useParams } from '../../api/tab-nav';
import { writeSelectedWorkspace } from '../../api/workspace-scope';
import { useRouter } from '../../navigation/router';

/** Selects the workspace that the path names and moves on to its settings. */
export function OrgSettingsRedirectPage() {
  const { id } = useParams();
  const router = useRouter();
  useEffect(() => {
    if (id) writeSelectedWorkspace(id);
    router.replace(id ? `/settings?org=${encodeURIComponent(id)}` : '/settings');
  }, [id, router]);
  return <p className="flex h-full items-center justify-center text-muted">Opening workspace settings…</p>;
}
