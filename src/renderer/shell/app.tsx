import type { DesktopBootstrap } from '../../common/desktop';
import { PlanLimitToast } from './plan-limit-toast';
import { AuthProvider } from '../state/auth';
import { Gate } from './gate';
import { Toasts } from '../kit/toast';
import { ThemeProvider } from '../state/theme';

export function App({ boot }: { boot: DesktopBootstrap }) {
  return (
    <ThemeProvider>
      <AuthProvider initial={boot.auth}>
        <Gate boot={boot} />
      </AuthProvider>
      <PlanLimitToast />
      <Toasts />
    </ThemeProvider>
  );
}
