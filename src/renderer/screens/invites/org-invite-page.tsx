export { NotBuilt as OrgInvitePage } from '../../shell/not-built';
