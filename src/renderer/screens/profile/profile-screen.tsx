export { NotBuilt as ProfileScreen } from '../../shell/not-built';
