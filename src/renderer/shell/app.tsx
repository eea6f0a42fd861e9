import type { DesktopBootstrap } from '../../common/desktop';
import { UploadViewerContext } from '../content/media/upload-viewer-context';
import { dynamic } from '../kit/dynamic';
import { Toasts } from '../kit/toast';
import { AuthProvider } from '../state/auth';
import { ThemeProvider } from '../state/theme';
import { Gate } from './gate';
import { PlanLimitToast } from './plan-limit-toast';
import { PushToTalkHost } from './push-to-talk/push-to-talk-host';

const UploadViewer = dynamic(async () => (await import('../content/files/upload-viewer')).UploadViewer, {
  loading: () => null,
});

export function App({ boot }: { boot: DesktopBootstrap }) {
  return (
    <ThemeProvider>
      <AuthProvider initial={boot.auth}>
        <UploadViewerContext value={UploadViewer}>
          <Gate boot={boot} />
        </UploadViewerContext>
      </AuthProvider>
      <PlanLimitToast />
      <PushToTalkHost />
      <Toasts />
    </ThemeProvider>
  );
}
