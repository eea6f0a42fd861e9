import type { InviteEmailResult } from '../../../common/workspaces';

/** The addresses in a text, each once. The server judges their form. */
export const splitEmails = (text: string): string[] => [
  ...new Set(
    text
      .toLowerCase()
      .split(/[\s,;]+/)
      .filter(Boolean),
  ),
];

export function summarize({ sent, failed }: InviteEmailResult): [success: string, failure: string] {
  const recipients = sent.length === 1 ? sent[0] : `${sent.length} people`;
  return [
    sent.length > 0 ? `Invite sent to ${recipients}.` : '',
    failed.map(({ email, error }) => `${email}: ${error}`).join(' · '),
  ];
}
