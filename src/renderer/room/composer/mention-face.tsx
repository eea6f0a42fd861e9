import { AgentMark } from '../../kit/brand/agent-mark';
import { UserAvatar } from '../../kit/user-avatar';
import { AgentFace } from '../../widgets/faces/agent-face';
import { faceForName } from '../../widgets/faces/face-tables';
import type { MentionOption } from '../context/mentions';

/** The face of whoever can be mentioned. */
export function MentionFace({ option, size }: { option: MentionOption; size: number }) {
  const { kind, label, face, avatarUrl } = option;
  if (kind === 'nuvra') return <AgentMark size={size} />;
  if (kind === 'person') return <UserAvatar name={label} seed={option.id} avatarUrl={avatarUrl} size={size} />;
  return <AgentFace face={face ?? faceForName(label)} size={size} />;
}
