export { NotBuilt as AutomationsScreen } from '../../shell/not-built';
