export { NotBuilt as SkillDetailScreen } from '../../shell/not-built';
