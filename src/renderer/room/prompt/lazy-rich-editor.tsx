import { dynamic } from '../../kit/dynamic';
import { Skeleton } from '../../kit/skeleton';

const load = () => import('./rich-prompt-editor');

/** Loads the editor for a prompt that is about to be shown: what is typed before the editor is there would be lost. */
export const expectRichEditor = (): void => void load().catch(() => {});

/** The editor is heavy, so it comes when a prompt with formats is first shown. */
export const LazyRichEditor = dynamic(
  async () => {
    const { RichPromptEditor } = await load();
    return RichPromptEditor;
  },
  { loading: () => <Skeleton className="h-6 w-40" /> },
);
