import { RefreshCw } from 'lucide-react';
import { IconButton } from '../../kit/icon-button';
import { cn } from '../../lib/cn';

interface Props {
  label?: string;
  loading: boolean;
  disabled?: boolean;
  onClick: () => void;
}

export const RefreshButton = ({ label = 'Refresh', loading, disabled, onClick }: Props) => (
  <IconButton
    icon={RefreshCw}
    size="sm"
    label={label}
    disabled={loading || disabled}
    className={cn(loading && '*:animate-spin')}
    onClick={onClick}
  />
);
