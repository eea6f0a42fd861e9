export { NotBuilt as SettingsPage } from '../../widgets/page/not-built';
