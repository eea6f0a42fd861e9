export { NotBuilt as BoardPage } from '../../widgets/page/not-built';
