export { NotBuilt as NewIssueRedirectPage } from '../../shell/not-built';
