export { NotBuilt as SwarmDetailPage } from '../../shell/not-built';
