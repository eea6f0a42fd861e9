import { Folder, X } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../../kit/button';
import { Form } from '../../../kit/form';
import { IconButton } from '../../../kit/icon-button';
import { Input } from '../../../kit/input';

export function RootsEditor({ roots, onChange }: { roots: string[]; onChange: (roots: string[]) => void }) {
  const [text, setText] = useState('');
  const typed = text.trim();

  function add() {
    if (!typed || roots.includes(typed)) return;
    onChange([...roots, typed]);
    setText('');
  }

  return (
    <>
      {roots.length === 0 && (
        <p className="text-sm text-muted">No limit — agents can work wherever the worker's account can.</p>
      )}
      {roots.length > 0 && (
        <p className="text-sm text-muted">
          Agents start only in these. The commands that they run can still reach whatever the worker's account can.
        </p>
      )}
      {roots.map((root) => (
        <div key={root} className="flex h-8 items-center gap-2 rounded-md bg-sunken pr-0.5 pl-2.5">
          <Folder size={14} className="shrink-0 text-muted" />
          <span title={root} className="flex-1 truncate font-mono text-sm">
            {root}
          </span>
          <IconButton
            icon={X}
            label={`Remove ${root}`}
            tooltip=""
            size="sm"
            onClick={() => onChange(roots.filter((other) => other !== root))}
          />
        </div>
      ))}
      <Form onSubmit={add} className="flex gap-2">
        <Input
          aria-label="Folder to allow"
          placeholder="/home/azureuser/code"
          spellCheck={false}
          value={text}
          onChange={(event) => setText(event.target.value)}
          className="font-mono text-sm"
        />
        <Button type="submit" disabled={!typed}>
          Add
        </Button>
      </Form>
    </>
  );
}
