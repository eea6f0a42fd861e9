import { LoadError } from '../../kit/load-error';
import { SettingsBlock } from '../../kit/settings/settings-card';
import { Skeleton } from '../../kit/skeleton';
import type { Resource } from '../../lib/resource';

/** What a card holds while it has no answer: a placeholder, or why the load failed. */
export function CardLoading({
  resource: { error, reload },
  height = 'h-24',
}: {
  resource: Pick<Resource<unknown>, 'error' | 'reload'>;
  /** What its content mostly has. */
  height?: string;
}) {
  return (
    <SettingsBlock>
      {error ? <LoadError message={error} onRetry={reload} /> : <Skeleton className={height} />}
    </SettingsBlock>
  );
}
