import { useEffect, useState } from 'react';
import type { DesktopBootstrap } from '../../common/desktop';
import { desktop } from '../api/platform';
import { useAuth } from '../state/auth';
import { DesktopShell } from './desktop-shell';
import { SignInScreen } from './sign-in-screen';

export function Gate({ boot }: { boot: DesktopBootstrap }) {
  const isSignedIn = Boolean(useAuth().user);
  // Where a link or a notice led while nobody was signed in. It serves the next sign-in only.
  const [pendingPath, setPendingPath] = useState<string | null>(null);
  useEffect(() => (isSignedIn ? setPendingPath(null) : desktop.onNavigate(setPendingPath)), [isSignedIn]);
  return isSignedIn ? <DesktopShell initialWorker={boot.worker} pendingPath={pendingPath} /> : <SignInScreen />;
}
