import type { RunDraft } from '../../../../common/automations';
import type { ActionDraft } from '../../../../common/chat';
import { discardRunDraft, sendRunDraft } from '../../../api/automations';
import type { DraftActions } from '../../../chat/message/drafts/action-draft-list';

export const runDraftActions = (runId: string): DraftActions => ({
  send: (draftId, ...wanted) => sendRunDraft(runId, draftId, ...wanted),
  discard: (draftId) => discardRunDraft(runId, draftId),
});

/** A snapshot or a run with the newer state of one of its drafts. */
export const withDraft = <T extends { drafts: RunDraft[] }>(holder: T, draft: ActionDraft): T => ({
  ...holder,
  drafts: holder.drafts.map((held) => (held.id === draft.id ? { ...draft, runId: held.runId } : held)),
});
