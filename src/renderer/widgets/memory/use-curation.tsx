/*
 * Keeps track of which memory is open, edited or being promoted, and gives a list the handlers and
 * dialogs for it. A card's handler either runs an action at once or sets one of these states,
 * which opens the matching dialog. Whoever uses the hook has to render `dialogs`, or those
 * handlers show nothing. Successful changes end in `reload`, while loading a memory for the editor
 * doesn't.
 */
import { useMemo, useState } from 'react';
import type { MemoryItem, SimilarMemoryHit } from '../../../common/memory';
import { createMemory, getMemory, updateMemory } from '../../api/memories';
import { newPlace } from '../../state/drafts';
import { useCanManageOrg } from '../../state/orgs-store';
import type { CardActions } from './memory-card';
import { MemoryDetail } from './memory-detail';
import { MemoryEditor } from './memory-editor';
import { PromoteDialog } from './promote-dialog';
import type { ScopeChoice } from './scope-fields';
import { type ReadProposal, useMemoryActions } from './use-memory-actions';
import { useMemoryService } from './use-memory-service';

interface Options {
  orgId: string;
  /** Loads the list again. */
  reload: () => Promise<void>;
  /** Where new memories may live. */
  scopes?: readonly ScopeChoice[];
  /**
   * When false the drawer still opens, but gets no way to accept.
   */
  canAccept?: boolean;
  defaultRepoUrl?: string;
  /**
   * Read on the first render only; a later value opens nothing.
   */
  initialOpenId?: string;
  /** Gets what was written, before the list loads again. */
  onSaved?: (memory: MemoryItem) => void;
}

/** What a list of memories does with them: the actions of its cards, and the `dialogs` that they open. */
export function useCuration(options: Options) {
  const { orgId, reload, scopes = [], canAccept = true, defaultRepoUrl, initialOpenId } = options;
  // The workspace's role, also in a room: a host who is no admin only proposes.
  const canManage = useCanManageOrg(orgId);
  const actions = useMemoryActions(orgId, reload);
  const [openId, setOpenId] = useState(initialOpenId || null);
  // 'new' stands for an empty editor, a memory for changing that one, null for a closed editor.
  const [editing, setEditing] = useState<MemoryItem | 'new' | null>(null);
  const [promoting, setPromoting] = useState<MemoryItem | null>(null);
  // With the editor closed this passes null instead of the workspace, so the settings are asked
  // for only while somebody writes.
  const hasService = useMemoryService(editing && orgId);
  const edited = editing && editing !== 'new' ? editing : undefined;

  const { loadWhole, pin, reject, archive } = actions;
  // Stays the same object while the actions do, so setting one of the states here doesn't give the
  // cards new handlers.
  const cardActions = useMemo<Required<CardActions>>(
    () => ({
      onOpen: ({ id }) => setOpenId(id),
      // Accepting happens in the drawer, beside the memories that it would replace.
      onAccept: ({ id }) => setOpenId(id),
      onReject: reject,
      // The editor opens only once the whole memory is there. Opened on the list's preview, it
      // could save the shortened text over the full one.
      onEdit: (memory) => loadWhole(memory, setEditing),
      onPin: pin,
      onPromote: setPromoting,
      onArchive: archive,
    }),
    [loadWhole, pin, reject, archive],
  );

  // A save may finish after the editor was closed or turned to a new memory. Then `open` is null
  // or 'new' and stays so, instead of the saved memory reopening.
  const showEdited = (latest: MemoryItem) => setEditing((open) => (open && open !== 'new' ? latest : open));
  // A proposal that has changed keeps the drawer open. Otherwise it closes, but only if it still
  // shows the memory that was open at the start: if m1 is being accepted and the person has moved
  // on to m2, m2 stays.
  const accept = async (proposal: ReadProposal, replaced?: SimilarMemoryHit) => {
    const isChanged = await actions.accept(proposal, replaced);
    if (!isChanged) setOpenId((id) => (id === openId ? null : id));
    return isChanged;
  };

  // The first scope tells the editor's places apart: `scopeId` 'r1' ends in ":r1", the personal
  // scope without an id in ":user", and anything else without an id in ":".
  const [first] = scopes;
  const dialogs = (
    <>
      <MemoryEditor
        open={editing !== null}
        place={`${newPlace('memory', orgId)}:${first?.scopeId ?? (first?.scope === 'user' ? 'user' : '')}`}
        initial={edited}
        scopes={scopes}
        defaultRepoUrl={defaultRepoUrl}
        canManage={canManage}
        hasService={hasService}
        create={(input) => createMemory(orgId, input)}
        update={(id, patch) => updateMemory(orgId, id, patch)}
        show={(memory) => {
          showEdited(memory);
          options.onSaved?.(memory);
          void reload();
        }}
        load={(id) => getMemory(orgId, id)}
        onClose={() => setEditing(null)}
      />
      <PromoteDialog
        memory={promoting}
        canManage={canManage}
        defaultRepoUrl={defaultRepoUrl}
        onPromote={async (target) => promoting && actions.promote(promoting, target)}
        onClose={() => setPromoting(null)}
      />
      <MemoryDetail
        orgId={orgId}
        memoryId={openId}
        onOpen={setOpenId}
        onAccept={canAccept ? accept : undefined}
        canManage={canManage}
        onClose={() => setOpenId(null)}
      />
    </>
  );
  return { actions, cardActions, dialogs, writeNew: () => setEditing('new') };
}
