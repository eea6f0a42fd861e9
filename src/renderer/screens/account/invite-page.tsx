export { NotBuilt as InvitePage } from '../../widgets/page/not-built';
