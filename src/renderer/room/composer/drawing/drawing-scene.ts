import type { BinaryFiles, ExcalidrawInitialDataState } from '@excalidraw/excalidraw/types';
import { DRAWING_PREFIX } from '../../../api/workspace-scope';
import { parseRecord, readStored, tryWriteStored } from '../../../lib/page-storage';

type Elements = NonNullable<ExcalidrawInitialDataState['elements']>;

/** What is kept of a room's whiteboard. */
export interface DrawingScene {
  elements: Elements;
  files: BinaryFiles;
  appState: { viewBackgroundColor: string };
}

/** What the studio can do with the board. */
export interface Whiteboard {
  scene(): DrawingScene;
  /** Joins what is drawn here with what another window has made of `before`. */
  merge(theirs: DrawingScene, before: DrawingScene | null): void;
  isEmpty(): boolean;
  clear(): void;
  /** A PNG of everything drawn, as it looks here. */
  image(): Promise<Blob>;
  /** Ends what Escape ends first: a text or a line that is being made, a menu. False when there is nothing of that kind. */
  endInner(): boolean;
}

const PLAIN = '#ffffff';
const DEFAULT_CANVAS_BGS: readonly unknown[] = [PLAIN, '#121212'];

/**
 * The colour of the board's ground. One that somebody picked stays; the plain one is white, which the board itself turns
 * dark together with everything drawn on it.
 */
export const canvasBgFor = (saved: unknown): string =>
  typeof saved === 'string' && !DEFAULT_CANVAS_BGS.includes(saved) ? saved : PLAIN;

function sceneIn(stored: string | null): DrawingScene | null {
  const scene = parseRecord(stored) as DrawingScene | null;
  return Array.isArray(scene?.elements) ? scene : null;
}

/** A room's board on this computer, which several windows may have open. Each takes in what the others have stored. */
export function openScene(roomId: string) {
  const key = DRAWING_PREFIX + roomId;
  let known = readStored(key);

  function update(board: Whiteboard): void {
    const stored = readStored(key);
    const scene = stored !== known && sceneIn(stored);
    if (scene) board.merge(scene, sceneIn(known));
    known = stored;
  }

  return {
    key,
    first: sceneIn(known),
    update,
    /** False when there was no room for it. */
    save(board: Whiteboard): boolean {
      update(board);
      const drawn = JSON.stringify(board.scene());
      const isKept = tryWriteStored(key, drawn);
      if (isKept) known = drawn;
      return isKept;
    },
  };
}

export function drawingFileFromBlob(blob: Blob): File {
  const stamp = new Date().toISOString().replace(/[:.]/g, '-').slice(0, 19);
  return new File([blob], `whiteboard-${stamp}.png`, { type: 'image/png' });
}
