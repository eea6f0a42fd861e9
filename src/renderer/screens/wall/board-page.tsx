export { NotBuilt as BoardPage } from '../../shell/not-built';
