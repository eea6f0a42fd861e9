import { desktop } from '../../api/platform';
import { useConfirm } from '../../kit/use-confirm';
import { leaveQuestion } from '../../kit/use-leave-guard';
import { counted } from '../../lib/counted';
import { lostByLeaving } from '../../lib/leaving';
import { useAuth } from '../../state/auth';

/** Signs out, and asks first where that would lose something. */
export function useSignOut(): () => Promise<void> {
  const { logout } = useAuth();
  const { ask } = useConfirm();
  return async () => {
    const working = (await desktop.worker.status())?.activeRuns.length ?? 0;
    const ended = working > 0 && `This ends the work of ${counted(working, 'agent')} on this computer.`;
    const lost = [lostByLeaving(), ended].filter(Boolean).join(' ');
    const question = { title: 'Sign out now?', action: 'Sign out', cancel: 'Stay signed in' };
    if (!lost || (await ask({ ...leaveQuestion(lost), ...question }))) await logout();
  };
}
