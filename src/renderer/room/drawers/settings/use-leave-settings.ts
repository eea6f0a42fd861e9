import { useRoomContext } from '../../context/room-context';

/** Makes the handler of a row that leads elsewhere: the settings close before its target opens. */
export function useLeaveSettings(): (setOpen: (isOpen: true) => void) => () => void {
  const { setSettingsOpen } = useRoomContext();
  return (setOpen) => () => {
    setSettingsOpen(false);
    setOpen(true);
  };
}
