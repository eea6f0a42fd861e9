import { createContext, useContext } from 'react';
import { Banner } from '../../kit/banner';
import { LoadError } from '../../kit/load-error';

/** The failure that the page shows above its lists, with a button that tries them again too. */
export const PageFailure = createContext('');

interface Props {
  list: { error: string; reload: () => unknown };
  actionError?: string;
}

/** Why a list didn't load, or else why an action on it failed. It stays in view, however far down that card was. */
export function ListError({ list, actionError }: Props) {
  const saidAbove = useContext(PageFailure);
  const error = list.error === saidAbove ? '' : list.error;
  if (!error && !actionError) return null;
  return (
    <div className="sticky top-2 z-10 mb-3 rounded-md bg-page">
      {error ? <LoadError message={error} onRetry={list.reload} /> : <Banner tone="danger">{actionError}</Banner>}
    </div>
  );
}
