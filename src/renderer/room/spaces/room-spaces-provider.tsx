import type { ReactNode } from 'react';
import { SpaceProvider } from './space-context';
import { SpaceControllerContext, useSpaceController } from './use-space-controller';

/** Runs the room's one space controller. It follows every message; its children only what they read of it. */
export function RoomSpacesProvider({ children }: { children: ReactNode }) {
  const { contextValue, controller } = useSpaceController();
  return (
    <SpaceProvider value={contextValue}>
      <SpaceControllerContext value={controller}>{children}</SpaceControllerContext>
    </SpaceProvider>
  );
}
