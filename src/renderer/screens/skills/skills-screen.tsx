export { NotBuilt as SkillsScreen } from '../../shell/not-built';
