import { type ComponentType, createContext } from 'react';
import type { FileToOpen } from './auth-media';

/** What opens a file that a text links to. The viewer draws Markdown itself, so Markdown can't import it. */
export const LinkedFileContext = createContext<ComponentType<{ file: FileToOpen; onClose: () => void }>>(() => null);
