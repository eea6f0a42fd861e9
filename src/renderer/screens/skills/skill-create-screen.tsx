export { NotBuilt as SkillCreateScreen } from '../../widgets/page/not-built';
