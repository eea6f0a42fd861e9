export { NotBuilt as PulsePage } from '../../widgets/page/not-built';
