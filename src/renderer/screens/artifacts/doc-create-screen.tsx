export { NotBuilt as DocCreateScreen } from '../../shell/not-built';
