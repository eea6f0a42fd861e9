export { NotBuilt as AutomationDetailScreen } from '../../shell/not-built';
