import type { ApprovalMode } from './rooms';

const MODES: Record<ApprovalMode, { label: string; option: string; description: string }> = {
  off: {
    label: 'No approvals',
    option: 'Approvals off',
    description: 'Agents run tools without a second human sign-off.',
  },
  dangerous: {
    label: 'Dangerous actions',
    option: 'Approve dangerous',
    description: 'Migrations, deletes, pushes to main, CI/secrets changes pause for approval.',
  },
  all: {
    label: 'All edits & shell',
    option: 'Approve all tools',
    description: 'Every edit and shell command pauses for room approval.',
  },
};

export const approvalModeLabel = (mode: ApprovalMode): string | undefined => MODES[mode]?.label;
/** As a choice in the settings. */
export const approvalModeOption = (mode: ApprovalMode): string => MODES[mode].option;
export const approvalModeDescription = (mode: ApprovalMode): string | undefined => MODES[mode]?.description;
