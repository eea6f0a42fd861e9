export { NotBuilt as IssuesPage } from '../../widgets/page/not-built';
