export { NotBuilt as KnowledgeScreen } from '../../shell/not-built';
