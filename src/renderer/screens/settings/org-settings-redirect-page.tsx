export { NotBuilt as OrgSettingsRedirectPage } from '../../widgets/page/not-built';
