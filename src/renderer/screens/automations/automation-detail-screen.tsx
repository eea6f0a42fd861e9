export { NotBuilt as AutomationDetailScreen } from '../../widgets/page/not-built';
