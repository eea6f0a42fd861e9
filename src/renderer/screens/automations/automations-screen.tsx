export { NotBuilt as AutomationsScreen } from '../../widgets/page/not-built';
