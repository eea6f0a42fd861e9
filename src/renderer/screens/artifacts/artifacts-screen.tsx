export { NotBuilt as ArtifactsScreen } from '../../shell/not-built';
