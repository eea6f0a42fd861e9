export { NotBuilt as IssuePrScreen } from '../../widgets/page/not-built';
