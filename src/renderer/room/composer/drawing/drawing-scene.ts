import type { BinaryFiles, ExcalidrawInitialDataState } from '@excalidraw/excalidraw/types';
import { DRAWING_PREFIX } from '../../../api/workspace-scope';
import { readStoredJson, tryWriteStored } from '../../../lib/page-storage';

type Elements = NonNullable<ExcalidrawInitialDataState['elements']>;

/** What is kept of a room's whiteboard. */
export interface DrawingScene {
  elements: Elements;
  files: BinaryFiles;
  appState: { viewBackgroundColor: string };
}

const sceneKey = (roomId: string) => DRAWING_PREFIX + roomId;

const PLAIN = '#ffffff';
const DEFAULT_CANVAS_BGS: readonly unknown[] = [PLAIN, '#121212'];

/**
 * The colour of the board's ground. One that somebody picked stays; the plain one is white, which the board itself turns
 * dark together with everything drawn on it.
 */
export const canvasBgFor = (saved: unknown): string =>
  typeof saved === 'string' && !DEFAULT_CANVAS_BGS.includes(saved) ? saved : PLAIN;

/** The board as it was left in this room on this computer. */
export function loadScene(roomId: string): DrawingScene | null {
  const scene = readStoredJson(sceneKey(roomId)) as DrawingScene | null;
  return Array.isArray(scene?.elements) ? scene : null;
}

/** False when there was no room for it. */
export function saveScene(roomId: string, scene: DrawingScene): boolean {
  return tryWriteStored(sceneKey(roomId), JSON.stringify(scene));
}

export function drawingFileFromBlob(blob: Blob): File {
  const stamp = new Date().toISOString().replace(/[:.]/g, '-').slice(0, 19);
  return new File([blob], `whiteboard-${stamp}.png`, { type: 'image/png' });
}
