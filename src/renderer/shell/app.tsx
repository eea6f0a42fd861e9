import type { DesktopBootstrap } from '../../common/desktop';
import { LinkedFileContext } from '../content/media/linked-file-context';
import { dynamic } from '../kit/dynamic';
import { Toasts } from '../kit/toast';
import { AuthProvider } from '../state/auth';
import { ThemeProvider } from '../state/theme';
import { Gate } from './gate';
import { PlanLimitToast } from './plan-limit-toast';
import { PushToTalkHost } from './push-to-talk/push-to-talk-host';
import { ServerFailure } from './server-failure';

const LinkedFileViewer = dynamic(async () => (await import('../content/files/linked-file-viewer')).LinkedFileViewer, {
  loading: () => null,
});

export function App({ boot }: { boot: DesktopBootstrap }) {
  return (
    <ThemeProvider>
      <AuthProvider initial={boot.auth}>
        <LinkedFileContext value={LinkedFileViewer}>
          <Gate boot={boot} />
        </LinkedFileContext>
      </AuthProvider>
      <PlanLimitToast />
      <PushToTalkHost />
      <ServerFailure initial={boot.serverFailure} />
      <Toasts />
    </ThemeProvider>
  );
}
