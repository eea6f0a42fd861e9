export { NotBuilt as NotificationsScreen } from '../../shell/not-built';
