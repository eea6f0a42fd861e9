import { dynamic } from '../../kit/dynamic';
import { Skeleton } from '../../kit/skeleton';

/** The editor is heavy, so it comes when a prompt with formats is first shown. */
export const LazyRichEditor = dynamic(
  async () => {
    const { RichPromptEditor } = await import('./rich-prompt-editor');
    return RichPromptEditor;
  },
  { loading: () => <Skeleton className="h-6 w-40" /> },
);
