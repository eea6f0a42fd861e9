export { NotBuilt as DocScreen } from '../../widgets/page/not-built';
