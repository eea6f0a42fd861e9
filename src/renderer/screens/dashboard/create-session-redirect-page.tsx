import { useEffect } from 'react';
import { useSearchParams } from '../../api/tab-nav';
import { composeHref } from '../../navigation/compose-href';
import { useRouter } from '../../navigation/router';

/** "/create" is only another way into the dashboard's dialog. */
export function CreateSessionRedirectPage() {
  const org = useSearchParams().get('org');
  const router = useRouter();
  useEffect(() => router.replace(composeHref(org)), [org, router]);
  return <div className="flex h-full items-center justify-center text-muted">Opening composer…</div>;
}
