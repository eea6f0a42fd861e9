export { NotBuilt as PreferencesScreen } from '../../shell/not-built';
