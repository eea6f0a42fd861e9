import { useEffect } from 'react';
import { query } from '../../api/request';
import { useSearchParams } from '../../api/tab-nav';
import { PageLoading } from '../../kit/page-loading';
import { useRouter } from '../../navigation/router';

/** "/issues/new" is only another way into the list's dialog. */
export function NewIssueRedirectPage() {
  const org = useSearchParams().get('org');
  const router = useRouter();
  useEffect(
    () => router.replace(`/issues${query({ compose: 1, org: org === 'personal' ? null : org })}`),
    [org, router],
  );
  return <PageLoading>Opening composer…</PageLoading>;
}
