export { NotBuilt as NewIssueRedirectPage } from '../../widgets/page/not-built';
