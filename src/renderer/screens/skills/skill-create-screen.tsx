export { NotBuilt as SkillCreateScreen } from '../../shell/not-built';
