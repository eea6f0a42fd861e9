import type { DesktopBootstrap } from '../../common/desktop';
import { useAuth } from '../state/auth';
import { DesktopShell } from './desktop-shell';
import { SignInScreen } from './sign-in-screen';

export function Gate({ boot }: { boot: DesktopBootstrap }) {
  return useAuth().user ? <DesktopShell initialWorker={boot.worker} /> : <SignInScreen />;
}
