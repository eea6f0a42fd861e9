import { Check, ChevronDown, GitBranch, LoaderCircle, Plus, Search } from 'lucide-react';
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { WorkspaceGit } from '../../../common/api/agent-workspace';
import { compareNames } from '../../../common/names';
import { checkoutWorkspaceGit, createWorkspaceGitBranch, fetchWorkspaceGit } from '../../api/agent-workspace';
import { moveFocus } from '../../kit/arrow-keys';
import { Button } from '../../kit/button';
import { Form } from '../../kit/form';
import { Input } from '../../kit/input';
import { menuRowClass } from '../../kit/menu-item';
import { MenuSeparator } from '../../kit/menu-separator';
import { Popover } from '../../kit/popover';
import { showToast } from '../../kit/toast';
import { useConfirm } from '../../kit/use-confirm';
import { cn } from '../../lib/cn';
import { failureText, useAnswersFor } from '../../lib/resource';
import { useRoomValue } from '../context/room-context';
import { sendConfirmed } from './confirmed-git';
import { publishWorkspaceGit } from './workspace-git';

interface Props {
  roomId: string;
  agentId: string;
  branch: string;
  /** Told every branch that turns out to be checked out. */
  onBranch: (branch: string) => void;
}

/** The branch that an agent works on, for those who can't switch it. */
export const BranchName = ({ branch }: { branch: string }) => (
  <span title={branch} className="flex min-w-0 items-center gap-1.5 px-1.5">
    <GitBranch size={14} className="shrink-0" />
    <span className="min-w-0 truncate font-mono">{branch}</span>
  </span>
);

/** The branch that an agent works on, with a menu to switch it. */
export function ComposerBranchMenu({ roomId, agentId, branch, onBranch }: Props) {
  const [open, setOpen] = useState(false);
  const [branches, setBranches] = useState([branch]);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const { choose } = useConfirm();

  const isShown = useRef(false);
  useLayoutEffect(() => {
    isShown.current = open;
    return () => {
      isShown.current = false;
    };
  }, [open]);
  // The room may have to allow the change first: then the menu gives way to that question.
  const asked = useRoomValue((room) => room.pendingApprovals.filter((request) => request.agentId === agentId).length);
  const giveWay = useEffectEvent(() => busy && setOpen(false));
  useEffect(() => {
    if (asked > 0) giveWay();
  }, [asked]);

  const publish = (current: string) => {
    onBranch(current);
    publishWorkspaceGit(roomId, agentId, current);
  };
  const show = ({ branch: current, branches: found }: WorkspaceGit) => {
    const others = found.filter((name) => name !== current).sort(compareNames);
    setBranches([...new Set(current ? [current, ...others] : others)]);
    if (current) publish(current);
  };
  const askInstead: typeof choose = (question) => {
    setOpen(false);
    return choose(question);
  };
  /** Goes on when the menu closes meanwhile. */
  const change = async (act: typeof checkoutWorkspaceGit, name: string, failure: string) => {
    if (!name || busy) return;
    setBusy(true);
    setError('');
    try {
      const answer = await sendConfirmed(askInstead, (confirmed) => act(roomId, agentId, name, confirmed));
      if (!answer) return setBusy(false);
      const current = answer.branch || name;
      publish(current);
      setBranches((known) => [...new Set([...known, current])].sort(compareNames));
      setOpen(false);
    } catch (failed) {
      const sentence = failureText(failed, failure);
      if (isShown.current) setError(sentence);
      else showToast(sentence, 'danger');
    }
    setBusy(false);
  };

  const Icon = busy ? LoaderCircle : GitBranch;
  return (
    <Popover
      open={open}
      onOpenChange={(next) => {
        setOpen(next);
        setError('');
      }}
      side="top"
      role="dialog"
      label="Branches"
      className="w-80 max-w-[calc(100vw-24px)]"
      trigger={
        <button
          type="button"
          title="Switch branch"
          aria-haspopup="listbox"
          className="flex h-7 min-w-0 items-center gap-1.5 rounded-md px-1.5 -outline-offset-2 transition-colors duration-(--time-hover) hover:bg-control hover:text-ink aria-expanded:bg-control aria-expanded:text-ink"
        >
          <Icon size={14} className={cn('shrink-0', busy && 'animate-spin')} />
          <span className="min-w-0 truncate font-mono">{branch}</span>
          <ChevronDown size={12} className="shrink-0" />
        </button>
      }
    >
      <BranchPicker
        branches={branches}
        current={branch}
        busy={busy}
        error={error}
        load={() => fetchWorkspaceGit(roomId, agentId)}
        onLoaded={show}
        onFailed={setError}
        onSwitch={(name) => name !== branch && change(checkoutWorkspaceGit, name, "Couldn't switch branch")}
        onCreate={(name) =>
          change((room, agent) => createWorkspaceGitBranch(room, agent, name), name, "Couldn't create branch")
        }
      />
    </Popover>
  );
}

interface PickerProps {
  branches: string[];
  current: string;
  busy: boolean;
  error: string;
  load: () => Promise<WorkspaceGit>;
  onLoaded: (git: WorkspaceGit) => void;
  onFailed: (sentence: string) => void;
  onSwitch: (branch: string) => void;
  onCreate: (branch: string) => void;
}

/** What the menu holds while it is open; each opening starts afresh and looks at the branches again. */
function BranchPicker({ branches, current, busy, error, load, onLoaded, onFailed, onSwitch, onCreate }: PickerProps) {
  const [query, setQuery] = useState('');
  const [loading, setLoading] = useState(true);
  const answersFor = useAnswersFor('open');
  const loadBranches = useEffectEvent(async () => {
    try {
      await answersFor(load, onLoaded);
    } catch (failed) {
      onFailed(failureText(failed, "Couldn't load branches"));
    }
    setLoading(false);
  });
  useEffect(() => void loadBranches(), []);

  const wanted = query.trim().toLowerCase();
  const matching = branches.filter((name) => name.toLowerCase().includes(wanted));
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the arrow keys lead from the field into the list */}
      <div onKeyDown={(event) => event.key.startsWith('Arrow') && moveFocus(event, '[role=option]', 'y')}>
        <label className="flex h-8 items-center gap-2 px-2 text-muted">
          <Search size={14} className="shrink-0" />
          <input
            value={query}
            onChange={(event) => setQuery(event.target.value)}
            placeholder="Search branches…"
            aria-label="Search branches"
            spellCheck={false}
            className="min-w-0 flex-1 bg-transparent text-ui text-ink outline-none"
          />
          {loading && <LoaderCircle size={14} aria-label="Loading branches" className="shrink-0 animate-spin" />}
        </label>
        <MenuSeparator />
        <div role="listbox" aria-label="Branches" className="max-h-[min(240px,40vh)] overflow-y-auto">
          {matching.map((name) => (
            <button
              key={name}
              type="button"
              role="option"
              aria-selected={name === current}
              disabled={busy}
              title={name}
              onClick={() => onSwitch(name)}
              className={menuRowClass}
            >
              <span className="min-w-0 flex-1 truncate font-mono text-sm">{name}</span>
              {name === current && <Check size={14} strokeWidth={2} className="shrink-0" />}
            </button>
          ))}
          {matching.length === 0 && !loading && <p className="px-2 py-1.5 text-sm text-muted">No matching branches</p>}
        </div>
      </div>
      <MenuSeparator />
      <NewBranch query={query} busy={busy} onCreate={onCreate} />
      {error && (
        <p role="alert" className="px-2 py-1.5 text-sm wrap-anywhere text-danger-text">
          {error}
        </p>
      )}
    </>
  );
}

/** A button that turns into the field for the new branch's name. */
function NewBranch({ query, busy, onCreate }: Pick<PickerProps, 'busy' | 'onCreate'> & { query: string }) {
  const [typed, setTyped] = useState<string | null>(null);
  if (typed === null) {
    return (
      <button type="button" disabled={busy} onClick={() => setTyped(query.trim())} className={menuRowClass}>
        <Plus size={14} strokeWidth={2} />
        Create Branch
      </button>
    );
  }
  const name = (typed || query).trim();
  return (
    <Form onSubmit={() => onCreate(name)} className="flex gap-1.5 p-1">
      <Input
        autoFocus
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
        placeholder="new-branch-name"
        aria-label="Name of the new branch"
        spellCheck={false}
        // Not disabled: it would lose the focus, and with it the way to mend a refused name.
        readOnly={busy}
        className="h-7 font-mono text-sm read-only:opacity-50"
      />
      <Button type="submit" size="sm" variant="primary" disabled={busy || !name}>
        {busy ? '…' : 'Create'}
      </Button>
    </Form>
  );
}
