export { NotBuilt as AskNuvraScreen } from '../../widgets/page/not-built';
