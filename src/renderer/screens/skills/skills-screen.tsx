export { NotBuilt as SkillsScreen } from '../../widgets/page/not-built';
