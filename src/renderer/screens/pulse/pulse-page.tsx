export { NotBuilt as PulsePage } from '../../shell/not-built';
