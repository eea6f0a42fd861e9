export { NotBuilt as SwarmDetailPage } from '../../widgets/page/not-built';
