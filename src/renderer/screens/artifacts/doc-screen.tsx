export { NotBuilt as DocScreen } from '../../shell/not-built';
