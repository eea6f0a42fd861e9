import { Banner } from '../../kit/banner';
import { LoadError } from '../../kit/load-error';

interface Props {
  list: { error: string; reload: () => unknown };
  actionError?: string;
}

/** Why a list didn't load, or else why an action on it failed. It stays in view, however far down that card was. */
export function ListError({ list, actionError }: Props) {
  if (!list.error && !actionError) return null;
  return (
    <div className="sticky top-2 z-10 mb-3 rounded-md bg-page">
      {list.error ? (
        <LoadError message={list.error} onRetry={list.reload} />
      ) : (
        <Banner tone="danger">{actionError}</Banner>
      )}
    </div>
  );
}
