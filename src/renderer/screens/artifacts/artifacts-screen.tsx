export { NotBuilt as ArtifactsScreen } from '../../widgets/page/not-built';
