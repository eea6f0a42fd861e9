export { NotBuilt as RoomPage } from '../../shell/not-built';
