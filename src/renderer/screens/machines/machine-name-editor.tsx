import { Check, Pencil, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { Form } from '../../kit/form';
import { IconButton } from '../../kit/icon-button';
import { Input } from '../../kit/input';
import { StatusLine } from '../../kit/settings/status-line';
import { cn } from '../../lib/cn';
import { useLayer } from '../../lib/layers';
import { useAction } from '../../lib/use-action';
import { useRenamed } from '../../lib/use-renamed';

export const MAX_MACHINE_NAME = 60;

interface Props {
  name: string;
  onRename: (name: string) => Promise<void>;
  /** The style of the name at rest. */
  className?: string;
}

/** Stands in a row that is the group "name": the pencil shows while the pointer is over that. */
export function MachineNameEditor({ name, onRename, className }: Props) {
  const [editing, setEditing] = useState(false);
  const close = () => setEditing(false);
  useLayer(editing, close);
  return (
    <>
      {editing && <NameForm name={name} onRename={onRename} onClose={close} />}
      {/* Only hidden, so that the focus can return to the pencil. That stands last in its row, over the padding: it leaves
          no gap and takes no line of its own. */}
      <span className={editing ? 'hidden' : 'contents'}>
        <span title={name} className={cn('min-w-0 truncate', className)}>
          {name}
        </span>
        <IconButton
          icon={Pencil}
          label="Rename machine"
          tooltip=""
          title="Rename"
          size="sm"
          className="order-1 -my-1 -mr-8.5 opacity-0 group-hover/name:opacity-100 focus-visible:opacity-100"
          onClick={(event) => {
            event.stopPropagation();
            setEditing(true);
          }}
        />
      </span>
    </>
  );
}

function NameForm({ name, onRename, onClose }: Props & { onClose: () => void }) {
  const [draft, setDraft] = useState(name);
  const { run, pending, error, setError } = useAction();
  const renamed = useRenamed(name);
  const field = useRef<HTMLInputElement>(null);
  // Also after a failure: the field lost the focus while it was disabled.
  useEffect(() => {
    if (!pending) field.current?.focus();
  }, [pending]);
  useEffect(() => field.current?.select(), []);

  function save() {
    const wanted = draft.trim();
    if (!wanted || wanted === name || wanted === renamed.before()) return onClose();
    const theirs = renamed.look();
    if (theirs) setError(`Somebody has named it “${theirs}” meanwhile. Save again to replace that.`);
    else void run(() => onRename(wanted), onClose);
  }

  return (
    // Clicks in it aren't for the card around it.
    <Form onSubmit={save} onClick={(event) => event.stopPropagation()} className="w-full max-w-64">
      <div className="flex items-center gap-0.5">
        <Input
          ref={field}
          aria-label="Machine name"
          aria-invalid={error ? true : undefined}
          maxLength={MAX_MACHINE_NAME}
          disabled={pending}
          value={draft}
          onChange={(event) => setDraft(event.target.value)}
          className="mr-0.5 h-7 min-w-0"
        />
        <IconButton type="submit" icon={Check} label="Save name" size="sm" disabled={pending} />
        <IconButton icon={X} label="Cancel" size="sm" onClick={onClose} />
      </div>
      <StatusLine error={error} />
    </Form>
  );
}
