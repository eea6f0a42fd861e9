export { NotBuilt as SkillDetailScreen } from '../../widgets/page/not-built';
