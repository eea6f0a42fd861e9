export { NotBuilt as ProfileScreen } from '../../widgets/page/not-built';
