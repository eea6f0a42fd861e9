export { NotBuilt as MachinesScreen } from '../../widgets/page/not-built';
