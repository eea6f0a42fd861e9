/*
 * Shows the dialog that names a new team while the workspace state says one is being made. Nothing
 * is kept here: name, progress and error come from that state, and typing, creating and cancelling
 * go back to it. The inner card only draws what it gets.
 */
import { Button } from '../../kit/button';
import { Dialog } from '../../kit/dialog';
import { Input } from '../../kit/input';
import type { WorkspaceScopeValue } from '../../state/use-workspace-scope';

interface Props {
  name: string;
  onNameChange: (name: string) => void;
  onCreate: () => void;
  /** Without it the card can't be dismissed. */
  onCancel?: () => void;
  /**
   * Holds back the Enter key too, not just the button.
   */
  busy: boolean;
  /**
   * An empty string counts as no error. Otherwise the field is marked invalid and points to the
   * message by its id, so that screen readers read them together.
   */
  error?: string;
}

/** Asks for the name of a new team; the caller creates it. */
function CreateTeamCard({ name, onNameChange, onCreate, onCancel, busy, error }: Props) {
  // `open` is constant, so the dialog goes away only when the caller stops rendering it.
  return (
    <Dialog
      open
      onClose={onCancel}
      backdropLabel="Close create team"
      title="Create a team workspace"
      description="Each team can connect its own GitHub account and shared API keys."
      footer={
        <>
          {onCancel && <Button onClick={onCancel}>Cancel</Button>}
          <Button variant="primary" busy={busy} onClick={onCreate}>
            {busy ? 'Creating…' : 'Create team'}
          </Button>
        </>
      }
    >
      <Input
        autoFocus
        aria-label="Team name"
        aria-invalid={error ? true : undefined}
        aria-describedby={error ? 'create-team-error' : undefined}
        placeholder="Acme Engineering"
        value={name}
        onChange={(event) => onNameChange(event.target.value)}
        onKeyDown={(event) => {
          // While an input method is composing, as for Japanese, Enter confirms the characters and
          // must not create a team with a half-written name.
          if (event.key === 'Enter' && !event.nativeEvent.isComposing && !busy) onCreate();
        }}
      />
      {error && (
        <p id="create-team-error" role="alert" className="mt-2 text-sm text-danger-text">
          {error}
        </p>
      )}
    </Dialog>
  );
}

/** The card of a workspace screen, there while the person makes a team. */
export function NewTeamCard({
  workspace,
  onCancel = () => workspace.setCreatingOrg(false),
}: {
  workspace: WorkspaceScopeValue;
  onCancel?: () => void;
}) {
  // Cancelling by default clears this flag, which takes the card away.
  if (!workspace.creatingOrg) return null;
  return (
    <CreateTeamCard
      name={workspace.newOrgName}
      onNameChange={workspace.setNewOrgName}
      onCreate={() => void workspace.handleCreateOrg()}
      onCancel={onCancel}
      busy={workspace.busyOrg}
      error={workspace.orgError}
    />
  );
}
