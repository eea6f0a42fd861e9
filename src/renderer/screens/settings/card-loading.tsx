import { LoadError } from '../../kit/load-error';
import { SettingsBlock } from '../../kit/settings/settings-card';
import { Skeleton } from '../../kit/skeleton';
import type { Resource } from '../../lib/resource';

/** What a card holds while it has no answer: a placeholder, or why the load failed. */
export function CardLoading({
  resource: { error, reload },
}: {
  resource: Pick<Resource<unknown>, 'error' | 'reload'>;
}) {
  return (
    <SettingsBlock>
      {error ? <LoadError message={error} onRetry={reload} /> : <Skeleton className="h-24" />}
    </SettingsBlock>
  );
}
