export { NotBuilt as SwarmsPage } from '../../widgets/page/not-built';
