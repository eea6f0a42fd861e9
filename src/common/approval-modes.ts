/** Of an agent or a run, wherever its state shows. */
export const WAITS_FOR_APPROVAL = 'Waits for approval';
/** Of a call that went on without anybody's yes, since the room’s approvals had changed while it waited. */
export const NOT_ASKED_ANY_MORE = 'needed no approval any more';

/** What an agent or a person is about to do, as far as approvals go. */
type ApprovableAction =
  /** Can't be undone, or changes what others build on. */
  | 'danger'
  /** Writes to an outside service. */
  | 'outside'
  /** Changes the workspace with one of our own tools. */
  | 'workspace'
  /** Edits a file or runs a command. */
  | 'edit'
  /** Reads a file outside the agent's own folders. */
  | 'read';

interface ModeTerms {
  /** After the change, in the chat and beside the settings. */
  label: string;
  /** As a choice in the settings. */
  option: string;
  /** As a choice for a new session. */
  shortOption: string;
  description: string;
  /** What waits for a person. */
  asks: Record<ApprovableAction, boolean>;
}

/** In the order of the menus, which are made from it, as are the requests' schemas. */
const MODES = {
  off: {
    label: 'No approvals',
    option: 'Approvals off',
    shortOption: 'Off',
    description: 'Agents run tools without a second human sign-off.',
    asks: { danger: false, outside: false, workspace: false, edit: false, read: false },
  },
  dangerous: {
    label: 'Dangerous actions',
    option: 'Approve dangerous',
    shortOption: 'Dangerous',
    description: 'Migrations, deletes, pushes to main, CI/secrets changes pause for approval.',
    asks: { danger: true, outside: true, workspace: false, edit: false, read: false },
  },
  all: {
    label: 'All edits & shell',
    option: 'Approve all tools',
    shortOption: 'All tools',
    description: 'Every edit and shell command pauses for room approval.',
    asks: { danger: true, outside: true, workspace: true, edit: true, read: true },
  },
} satisfies Record<string, ModeTerms>;

export type ApprovalMode = keyof typeof MODES;

/** Of a mode that only a newer version knows. Everything waits. */
const NEWER: ModeTerms = {
  label: 'Newer approvals',
  option: 'Set by a newer Nuvra',
  shortOption: 'Newer',
  description: 'This Nuvra doesn’t know the mode yet. Update it to see what waits for approval.',
  asks: { danger: true, outside: true, workspace: true, edit: true, read: true },
};

const termsOf = (mode: ApprovalMode | undefined): ModeTerms =>
  mode && Object.hasOwn(MODES, mode) ? MODES[mode] : NEWER;

export const APPROVAL_MODES = Object.keys(MODES) as ApprovalMode[];

export const approvalModeLabel = (mode: ApprovalMode): string => termsOf(mode).label;
export const approvalModeOption = (mode: ApprovalMode): string => termsOf(mode).option;
export const approvalModeShortOption = (mode: ApprovalMode): string => termsOf(mode).shortOption;
export const approvalModeDescription = (mode: ApprovalMode): string => termsOf(mode).description;

/** Whether this waits for a person. */
export const mustAsk = (mode: ApprovalMode, what: ApprovableAction): boolean => termsOf(mode).asks[what] ?? true;

/** Whether anything may have to wait, so that runs need a check. */
export const hasApprovals = (mode: ApprovalMode | undefined): boolean =>
  Object.values(termsOf(mode).asks).includes(true);
