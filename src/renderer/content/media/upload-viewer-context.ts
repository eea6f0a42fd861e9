import { type ComponentType, createContext } from 'react';
import type { UploadToOpen } from './auth-media';

/** What opens an upload that a text links to. The viewer draws Markdown itself, so Markdown can't import it. */
export const UploadViewerContext = createContext<ComponentType<{ upload: UploadToOpen; onClose: () => void }>>(
  () => null,
);
