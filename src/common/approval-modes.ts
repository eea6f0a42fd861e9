import type { ApprovalMode } from './rooms';

const MODES: Record<ApprovalMode, { label: string; description: string }> = {
  off: { label: 'No approvals', description: 'Agents run tools without a second human sign-off.' },
  dangerous: {
    label: 'Dangerous actions',
    description: 'Migrations, deletes, pushes to main, CI/secrets changes pause for approval.',
  },
  all: { label: 'All edits & shell', description: 'Every edit and shell command pauses for room approval.' },
};

export const approvalModeLabel = (mode: ApprovalMode): string | undefined => MODES[mode]?.label;
export const approvalModeDescription = (mode: ApprovalMode): string | undefined => MODES[mode]?.description;
