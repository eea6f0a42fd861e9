import { RefreshCw } from 'lucide-react';
import { IconButton } from '../../../kit/icon-button';

export const RefreshButton = ({ list }: { list: { refreshing: boolean; reload: () => unknown } }) => (
  <IconButton
    icon={RefreshCw}
    label="Refresh"
    aria-busy={list.refreshing}
    onClick={list.reload}
    className="aria-busy:*:animate-spin"
  />
);
