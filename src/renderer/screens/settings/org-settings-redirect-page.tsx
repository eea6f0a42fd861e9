export { NotBuilt as OrgSettingsRedirectPage } from '../../shell/not-built';
