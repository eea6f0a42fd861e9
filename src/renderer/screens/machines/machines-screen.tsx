export { NotBuilt as MachinesScreen } from '../../shell/not-built';
