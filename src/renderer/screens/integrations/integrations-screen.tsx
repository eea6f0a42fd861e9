export { NotBuilt as IntegrationsScreen } from '../../shell/not-built';
