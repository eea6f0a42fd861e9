export { NotBuilt as InvitePage } from '../../shell/not-built';
