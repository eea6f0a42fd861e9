export { NotBuilt as OrgInvitePage } from '../../widgets/page/not-built';
