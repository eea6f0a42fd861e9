import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { showToast } from '../../kit/toast';
import { cn } from '../../lib/cn';
import { useLayer } from '../../lib/layers';
import { failureText } from '../../lib/resource';
import { useRenamed } from '../../lib/use-renamed';
import { AGENT_LABEL_MAX, normalizeAgentLabel } from './agent-label';
import { useFocusAfterEdit } from './use-focus-after-edit';

interface Props {
  label: string;
  canEdit: boolean;
  onRename: (label: string) => Promise<void>;
  className?: string;
}

/** An agent's name, which a click turns into a field. What happens in it stays in it: the row around it may be a button. */
export function AgentNameEditor({ label, canEdit, onRename, className }: Props) {
  const [isEditing, setIsEditing] = useState(false);
  const button = useFocusAfterEdit(isEditing);
  if (!canEdit) return <span className={cn('truncate', className)}>{label}</span>;
  if (isEditing)
    return <NameField label={label} onRename={onRename} onEnd={() => setIsEditing(false)} className={className} />;
  return (
    <button
      ref={button}
      type="button"
      title="Click to rename"
      onClick={(event) => {
        event.stopPropagation();
        setIsEditing(true);
      }}
      className={cn('truncate rounded-xs text-left hover:bg-control', className)}
    >
      {label}
    </button>
  );
}

function NameField({ label, onRename, onEnd, className }: Omit<Props, 'canEdit'> & { onEnd: () => void }) {
  const [text, setText] = useState(label);
  const [isSaving, setIsSaving] = useState(false);
  /** Leaving the field saves, but not when it goes because it was saved or given up. */
  const isOver = useRef(false);
  const renamed = useRenamed(label);
  const field = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => field.current!.select(), []);
  useLayer(true, () => {
    isOver.current = true;
    onEnd();
  });

  const save = async () => {
    if (isOver.current) return;
    isOver.current = true;
    const next = normalizeAgentLabel(text);
    const isChanged = next !== '' && next !== label && next !== renamed.before();
    const theirs = renamed.look();
    if (isChanged && theirs) {
      showToast(`Somebody has named it “${theirs}” meanwhile, so “${next}” wasn’t saved.`, 'danger');
    } else if (isChanged) {
      setIsSaving(true);
      // The field goes and the old name stands again, so the reason can't be told here.
      await onRename(next).catch((error) => showToast(failureText(error), 'danger'));
    }
    onEnd();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // The window's shortcuts pass, or the browser would act on them.
    if (event.key === 'Enter' || event.key === ' ') event.stopPropagation();
    if (event.key === 'Enter' && !event.nativeEvent.isComposing) {
      // The key must not press the name's button, which takes the focus back.
      event.preventDefault();
      void save();
    }
  };
  return (
    <input
      ref={field}
      // biome-ignore lint/a11y/noAutofocus: the person has just asked to write here
      autoFocus
      aria-label="Agent name"
      maxLength={AGENT_LABEL_MAX}
      disabled={isSaving}
      value={text}
      onChange={(event) => setText(event.target.value)}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={onKeyDown}
      onBlur={save}
      className={cn('min-w-0 rounded-xs border border-accent bg-page px-1 outline-none', className)}
    />
  );
}
