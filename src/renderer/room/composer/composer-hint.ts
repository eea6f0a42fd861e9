export interface ComposerState {
  /** Why there is no connection. */
  cutOff: string;
  canPlove: boolean;
  ploveLockReason?: string;
  agentBusy: boolean;
  stopping: boolean;
  planMode: boolean;
  modelDisabled: boolean;
  modelLockReason?: string;
  typingIndicator: string;
  voiceError: string;
  uploadError: string;
  isUploading: boolean;
}

export interface Hint {
  text: string;
  tone: 'danger' | 'accent' | 'muted';
}

/** Why nothing can be sent, or what goes on instead. */
function statusOf(state: ComposerState): string | false | undefined {
  if (!state.canPlove) return state.ploveLockReason;
  if (state.agentBusy) return state.stopping && 'Stopping…';
  return state.modelDisabled && state.modelLockReason;
}

/** The one line under the composer: what matters most comes first. */
export function composerHint(state: ComposerState): Hint | null {
  const status = state.cutOff || statusOf(state);
  const hints: [text: string | false | undefined, tone: Hint['tone']][] = [
    [state.voiceError, 'danger'],
    [state.typingIndicator, 'accent'],
    [status, state.cutOff ? 'danger' : 'accent'],
    [state.uploadError, 'danger'],
    [state.isUploading && 'Uploading…', 'accent'],
    [state.planMode && 'Plan mode — the agent explores and proposes, then you approve', 'muted'],
    [!state.modelDisabled && state.modelLockReason, 'muted'],
  ];
  const [text, tone] = hints.find(([text]) => text) ?? [];
  return text && tone ? { text, tone } : null;
}

/** What stands in the empty box. */
export function composerPlaceholder(
  { cutOff, agentBusy, planMode }: Pick<ComposerState, 'cutOff' | 'agentBusy' | 'planMode'>,
  usual: string,
): string {
  if (cutOff) return cutOff;
  if (agentBusy) return 'Draft a follow-up…';
  return planMode ? 'Ask for a plan…' : usual;
}
