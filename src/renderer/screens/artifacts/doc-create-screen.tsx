export { NotBuilt as DocCreateScreen } from '../../widgets/page/not-built';
