import type { ReactNode } from 'react';
import { LastAsked } from '../../chat/message/last-asked';
import { useRoomContext } from '../context/room-context';
import { SpaceProvider } from './space-context';
import { SpaceControllerContext, useSpaceController } from './use-space-controller';

/** Runs the room's one space controller. It follows every message; its children only what they read of it. */
export function RoomSpacesProvider({ children }: { children: ReactNode }) {
  const { contextValue, controller } = useSpaceController();
  const { messages } = useRoomContext();
  return (
    <SpaceProvider value={contextValue}>
      <SpaceControllerContext value={controller}>
        <LastAsked messages={messages}>{children}</LastAsked>
      </SpaceControllerContext>
    </SpaceProvider>
  );
}
