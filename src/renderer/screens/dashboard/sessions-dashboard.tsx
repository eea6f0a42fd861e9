export { NotBuilt as SessionsDashboard } from '../../shell/not-built';
