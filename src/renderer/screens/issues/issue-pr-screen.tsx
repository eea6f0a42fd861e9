export { NotBuilt as IssuePrScreen } from '../../shell/not-built';
