export { NotBuilt as CreateSessionRedirectPage } from '../../shell/not-built';
