export { NotBuilt as SwarmsPage } from '../../shell/not-built';
