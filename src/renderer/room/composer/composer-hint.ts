export interface ComposerState {
  connected: boolean;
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
  const status = state.connected ? statusOf(state) : 'Reconnecting…';
  const hints: [text: string | false | undefined, tone: Hint['tone']][] = [
    [state.voiceError, 'danger'],
    [state.typingIndicator, 'accent'],
    [status, state.connected ? 'accent' : 'danger'],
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
  { connected, agentBusy, planMode }: Pick<ComposerState, 'connected' | 'agentBusy' | 'planMode'>,
  usual: string,
): string {
  if (!connected) return 'Reconnecting…';
  if (agentBusy) return 'Draft a follow-up…';
  return planMode ? 'Ask for a plan…' : usual;
}
