import { useState } from 'react';
import { fullToolName, type IntegrationConnection } from '../../../../common/integrations';
import { Chip } from '../../../kit/chip';
import { Input } from '../../../kit/input';
import { cn } from '../../../lib/cn';

const TOOLS_CHIP_LIMIT = 120;
const MAX_WITHOUT_FILTER = 24;

export function ConnectionToolChips({
  provider,
  scope,
  teamAccess,
  tools,
}: Pick<IntegrationConnection, 'provider' | 'scope' | 'teamAccess' | 'tools'>) {
  const [filter, setFilter] = useState('');
  if (tools.length === 0) return <p className="text-sm text-muted">No tools reported. Run a test to refresh.</p>;
  const hasFilter = tools.length > MAX_WITHOUT_FILTER;
  const wanted = hasFilter ? filter.trim().toLowerCase() : '';
  const kept = tools.filter(({ name, description = '' }) =>
    [fullToolName(provider, name), description].some((text) => text.toLowerCase().includes(wanted)),
  );

  return (
    <>
      {hasFilter && (
        <Input
          aria-label="Filter integration tools"
          placeholder="Filter tools…"
          className="max-w-96"
          value={filter}
          onChange={(event) => setFilter(event.target.value)}
        />
      )}
      <div className="flex flex-wrap gap-1.5 empty:hidden">
        {kept.slice(0, TOOLS_CHIP_LIMIT).map(({ name, description, write }) => (
          <Chip
            key={name}
            title={description}
            className={cn(
              'max-w-full font-mono',
              write && 'border-warning-line bg-warning-soft text-warning-text',
              write && scope === 'org' && teamAccess === 'read' && 'line-through',
            )}
          >
            <span className="truncate">{fullToolName(provider, name)}</span>
          </Chip>
        ))}
      </div>
      {kept.length === 0 && <p className="text-sm text-muted">No tools match your filter.</p>}
      {kept.length > TOOLS_CHIP_LIMIT && (
        <p className="text-sm text-muted">
          {`Showing ${TOOLS_CHIP_LIMIT} of ${kept.length} tools${wanted && ' matching filter'}. Narrow your search to see more.`}
        </p>
      )}
    </>
  );
}
