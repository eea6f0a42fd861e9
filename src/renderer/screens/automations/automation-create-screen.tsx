export { NotBuilt as AutomationCreateScreen } from '../../shell/not-built';
