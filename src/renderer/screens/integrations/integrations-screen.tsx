export { NotBuilt as IntegrationsScreen } from '../../widgets/page/not-built';
