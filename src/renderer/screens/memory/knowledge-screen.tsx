export { NotBuilt as KnowledgeScreen } from '../../widgets/page/not-built';
