export { NotBuilt as IssueDetailPage } from '../../shell/not-built';
