export { NotBuilt as IssuesPage } from '../../shell/not-built';
