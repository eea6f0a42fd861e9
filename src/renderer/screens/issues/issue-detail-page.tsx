export { NotBuilt as IssueDetailPage } from '../../widgets/page/not-built';
