import { useState } from 'react';
import type { Machine } from '../../../../common/workspaces';
import { updateMachine } from '../../../api/machines';
import { Button } from '../../../kit/button';
import { StatusLine } from '../../../kit/settings/status-line';
import { useAction } from '../../../lib/use-action';
import { useFlash } from '../../../lib/use-flash';
import { CheckField, FieldGroup } from '../field-group';
import { MachineAccessFields } from '../machine-access-fields';
import { RootsEditor } from './roots-editor';
import { draftOf, isServerOrTeam, type MachineSettingsDraft, patchOf, sameDraft, teamOf } from './settings-draft';

const SAVED_MS = 1600;

interface Props {
  machine: Machine;
  onSaved: (machine: Machine) => void;
}

export function MachineSettingsSection({ machine, onSaved }: Props) {
  const base = draftOf(machine);
  // Null while the form is untouched and follows the server.
  const [edited, setEdited] = useState<MachineSettingsDraft | null>(null);
  if (edited && sameDraft(edited, base)) setEdited(null);
  const draft = edited ?? base;
  const change = (patch: Partial<MachineSettingsDraft>) => setEdited({ ...draft, ...patch });

  const { run, pending, error, setError } = useAction(machine.id, "Couldn't save");
  const [saved, showSaved] = useFlash(SAVED_MS);
  const save = () =>
    run(
      () => updateMachine(machine.id, patchOf(machine, draft)),
      (answer) => {
        onSaved(answer);
        // What was changed meanwhile isn't saved yet.
        setEdited((latest) => (latest === edited ? null : latest));
        showSaved();
      },
    );
  const discard = () => {
    setEdited(null);
    setError('');
  };

  const orgId = teamOf(machine);
  return (
    <div className="flex flex-col gap-4">
      <FieldGroup title="Parallel runs">
        <div className="flex items-center gap-3">
          <input
            type="range"
            aria-label="Parallel runs"
            min={1}
            max={16}
            value={draft.maxConcurrent}
            onChange={(event) => change({ maxConcurrent: event.target.valueAsNumber })}
            className="h-7 flex-1 accent-accent outline-offset-2 outline-focus focus-visible:outline-2!"
          />
          <span className="w-16 text-right text-ui tabular-nums">
            {draft.maxConcurrent} {draft.maxConcurrent === 1 ? 'agent' : 'agents'}
          </span>
        </div>
      </FieldGroup>
      {isServerOrTeam(machine) && (
        <FieldGroup title="Allowed folders">
          <RootsEditor roots={draft.allowedRoots} onChange={(allowedRoots) => change({ allowedRoots })} />
        </FieldGroup>
      )}
      {orgId && (
        <>
          <CheckField
            title="Terminal access"
            hint="Let people who can use this machine open a shell in Nuvra. Admins always can. A shell isn't limited to the allowed folders above."
            checked={draft.terminalEnabled}
            onChange={(terminalEnabled) => change({ terminalEnabled })}
          />
          <MachineAccessFields orgId={orgId} {...draft} onChange={change} />
        </>
      )}
      <div className="flex flex-wrap items-center gap-2">
        <Button variant="primary" busy={pending} disabled={!edited} onClick={save}>
          {pending ? 'Saving…' : 'Save changes'}
        </Button>
        {edited && !pending && (
          <Button variant="ghost" onClick={discard}>
            Discard
          </Button>
        )}
        <span role="status" className="text-sm text-success-text">
          {saved && 'Saved'}
        </span>
        <StatusLine error={error} />
      </div>
    </div>
  );
}
