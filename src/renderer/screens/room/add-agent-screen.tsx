export { NotBuilt as AddAgentScreen } from '../../shell/not-built';
