export { NotBuilt as AutomationCreateScreen } from '../../widgets/page/not-built';
