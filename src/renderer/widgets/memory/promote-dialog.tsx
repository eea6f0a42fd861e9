/*
 * Asks where a memory should be lifted to and whether to copy or move it, then hands the answer to
 * `onPromote`; the request itself is the caller's. The outer component decides which memory is
 * shown and when the form starts afresh, and the inner one holds the choices until they are sent.
 * The same form serves people who can't manage the workspace, with other wording on the button and
 * a warning.
 */
import { ArrowUpRight } from 'lucide-react';
import { useState } from 'react';
import type { PromoteTarget } from '../../../common/api/memory';
import type { MemoryItem } from '../../../common/memory';
import { Banner } from '../../kit/banner';
import { Button } from '../../kit/button';
import { Dialog } from '../../kit/dialog';
import { Segmented } from '../../kit/segmented';
import { useAction } from '../../lib/use-action';
import { useOpening } from '../../lib/use-opening';
import { RepositoryField, ScopeCards, type ScopeChoice } from './scope-fields';

/**
 * Neither has a `scopeId`, so `idOf` gives "shared:" and "repo:", which is enough to tell the two
 * cards apart.
 */
const TARGETS: ScopeChoice[] = [
  { scope: 'shared', label: 'Workspace', hint: 'Every run in this team' },
  { scope: 'repo', label: 'Repository', hint: 'Runs on this repository' },
];
const MODES = [
  { value: 'copy', label: 'Copy' },
  { value: 'move', label: 'Move' },
] as const;

interface Props {
  /** Open while there is one. */
  memory: MemoryItem | null;
  onClose: () => void;
  onPromote: (target: PromoteTarget) => Promise<unknown>;
  /**
   * Fills the repository field when the memory has no address of its own.
   */
  defaultRepoUrl?: string;
  /** Whether the person is an owner or admin of the workspace. Anybody else only proposes. */
  canManage: boolean;
}

/** Lifts a memory to the workspace or to a repository. */
export function PromoteDialog(props: Props) {
  // A change of `key` or of the memory's id mounts the form anew, so target, address and mode go
  // back to their defaults instead of carrying over from the memory before.
  const { shown, key } = useOpening(props.memory);
  return shown && <Promotion key={`${key} ${shown.id}`} shown={shown} {...props} />;
}

/**
 * `memory` only says whether the dialog is open, and the text comes from `shown`. That way the
 * title can still be drawn after `memory` has become null.
 */
function Promotion({ shown, memory, onClose, onPromote, defaultRepoUrl, canManage }: Props & { shown: MemoryItem }) {
  const [target, setTarget] = useState(TARGETS[0]!);
  // `||` also passes over an empty string. If nothing is left, the field starts empty and the
  // button stays disabled for a repository until something other than spaces is typed.
  const [repoUrl, setRepoUrl] = useState(shown.repoUrl || defaultRepoUrl || '');
  const [mode, setMode] = useState<PromoteTarget['mode']>('copy');
  const { run, pending } = useAction();
  const toRepo = target.scope === 'repo';
  // An address typed before switching back to Workspace stays in the state but isn't sent.
  const promote = () => onPromote(toRepo ? { scope: 'repo', repoUrl, mode } : { scope: 'shared', mode });
  return (
    <Dialog
      open={memory !== null}
      onClose={onClose}
      title={
        <span className="flex items-center gap-1.5">
          <ArrowUpRight size={16} strokeWidth={2} className="text-muted" />
          Promote memory
        </span>
      }
      description={<span className="block truncate">{shown.title}</span>}
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            variant="primary"
            busy={pending}
            disabled={toRepo && !repoUrl.trim()}
            onClick={() => run(promote, onClose)}
          >
            {pending ? 'Promoting…' : canManage ? 'Promote' : 'Propose'}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <ScopeCards label="Promote to" choices={TARGETS} chosen={target} onChange={setTarget} />
        {toRepo && <RepositoryField value={repoUrl} onChange={setRepoUrl} />}
        <div className="flex items-center justify-between text-ui font-medium text-secondary">
          Keep original
          <Segmented label="Keep original" value={mode} options={MODES} onChange={setMode} className="font-normal" />
        </div>
        {!canManage && (
          <Banner tone="warning">
            Only admins write to workspace and repository scopes directly. This will be sent as a proposal for review.
          </Banner>
        )}
      </div>
    </Dialog>
  );
}
