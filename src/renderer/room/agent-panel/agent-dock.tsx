import { dynamic } from '../../kit/dynamic';
import { RightOverlay } from '../../kit/right-overlay';
import { useRoomContext } from '../context/room-context';
import { PanelSpinner } from './panel-message';

const ArtifactsPanel = dynamic(async () => (await import('./artifacts-panel')).ArtifactsPanel, {
  loading: () => <PanelSpinner />,
});

/** The room's right dock. Its views load when it is first opened. */
export function AgentDock() {
  const { artifactsOpen, setArtifactsOpen } = useRoomContext();
  if (!artifactsOpen) return null;
  const close = () => setArtifactsOpen(false);
  return (
    <RightOverlay variant="dock" title="Agent panel" hideHeader onClose={close}>
      {(width) => <ArtifactsPanel width={width} onClose={close} />}
    </RightOverlay>
  );
}
