export { NotBuilt as AskNuvraScreen } from '../../shell/not-built';
