import { useState } from 'react';
import type { LinearIssuePreview } from '../../../../common/issues';
import { searchLinearIssues } from '../../../api/issues';
import { Button } from '../../../kit/button';
import { Checkbox } from '../../../kit/checkbox';
import { Input } from '../../../kit/input';
import { StatusLine } from '../../../kit/settings/status-line';
import { useAction } from '../../../lib/use-action';

const keyOf = ({ id, identifier, title }: LinearIssuePreview) => id || identifier || title;

interface Props {
  orgId?: string;
  /** In the order in which they were ticked; a later search keeps them. */
  selection: LinearIssuePreview[];
  onChange: (selection: LinearIssuePreview[]) => void;
}

export function LinearSearch({ orgId, selection, onChange }: Props) {
  const [q, setQ] = useState('');
  const [results, setResults] = useState<LinearIssuePreview[]>([]);
  const { run, pending, error, setError } = useAction(null, 'Failed to search Linear');
  const search = () =>
    run(
      () => searchLinearIssues({ orgId, q }),
      (found) => {
        setResults(found);
        if (found.length === 0) setError('No Linear issues matched.');
      },
    );

  return (
    <div className="flex flex-col gap-2">
      <div className="flex gap-2">
        <Input
          aria-label="Search connected Linear"
          placeholder="Search connected Linear"
          value={q}
          onChange={(event) => setQ(event.target.value)}
        />
        <Button busy={pending} onClick={search}>
          {pending ? 'Searching…' : 'Search'}
        </Button>
      </div>
      <StatusLine error={error} />
      {results.length > 0 && (
        <div className="max-h-44 divide-y divide-line overflow-y-auto rounded-md border border-line">
          {results.map((result) => {
            const others = selection.filter((ticked) => keyOf(ticked) !== keyOf(result));
            return (
              // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is inside
              <label key={keyOf(result)} className="flex h-8 items-center gap-2.5 px-2.5 text-ui hover:bg-control/50">
                <Checkbox
                  checked={others.length < selection.length}
                  onChange={(ticked) => onChange(ticked ? [...others, result] : others)}
                />
                <span className="min-w-0 flex-1 truncate">
                  {[result.identifier, result.title].filter(Boolean).join(' · ')}
                </span>
                {result.alreadyImported && <span className="shrink-0 text-xs text-muted">already imported</span>}
              </label>
            );
          })}
        </div>
      )}
    </div>
  );
}
