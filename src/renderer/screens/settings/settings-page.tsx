export { NotBuilt as SettingsPage } from '../../shell/not-built';
