export { NotBuilt as PreferencesScreen } from '../../widgets/page/not-built';
