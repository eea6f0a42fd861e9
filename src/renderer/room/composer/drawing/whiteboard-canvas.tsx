import './drawing-assets';
import '@excalidraw/excalidraw/index.css';
import './whiteboard.css';
import {
  CaptureUpdateAction,
  Excalidraw,
  exportToBlob,
  MainMenu,
  newElementWith,
  reconcileElements,
} from '@excalidraw/excalidraw';
import type { ExcalidrawImperativeAPI } from '@excalidraw/excalidraw/types';
import type { ResolvedTheme } from '../../../state/theme';
import { canvasBgFor, type DrawingScene, type Whiteboard } from './drawing-scene';

const NOTHING_OPEN = {
  openMenu: null,
  openPopup: null,
  openDialog: null,
  openSidebar: null,
  contextMenu: null,
  croppingElementId: null,
  editingLinearElement: null,
};

/** A tab in the background may hold a board too. */
const partOfBoard = (selector: string) =>
  [...document.querySelectorAll<HTMLElement>(selector)].find((part) =>
    part.checkVisibility({ visibilityProperty: true }),
  );

const whiteboardOf = (api: ExcalidrawImperativeAPI): Whiteboard => ({
  scene() {
    const elements = api.getSceneElements();
    const used = new Set(elements.map((element) => 'fileId' in element && element.fileId));
    // Sorted, so that windows which show the same also store the same.
    const files = Object.fromEntries(
      Object.entries(api.getFiles())
        .filter(([, { id }]) => used.has(id))
        .sort(),
    );
    return { elements, files, appState: { viewBackgroundColor: api.getAppState().viewBackgroundColor } };
  },
  merge({ elements, files, appState }, before) {
    const left = new Set(elements.map(({ id }) => id));
    const known = new Map(before?.elements.map(({ id, version }) => [id, version]));
    // What was changed here meanwhile outlives its removal there.
    const isGone = ({ id, version }: (typeof elements)[number]) => !left.has(id) && known.get(id) === version;
    const ours = api
      .getSceneElementsIncludingDeleted()
      .map((element) => (isGone(element) ? newElementWith(element, { isDeleted: true }) : element));
    api.addFiles(Object.values(files));
    api.updateScene({
      elements: reconcileElements(ours, elements as Parameters<typeof reconcileElements>[1], api.getAppState()),
      ...(appState?.viewBackgroundColor !== before?.appState?.viewBackgroundColor && { appState }),
      captureUpdate: CaptureUpdateAction.NEVER,
    });
  },
  isEmpty: () => api.getSceneElements().length === 0,
  clear: () =>
    api.updateScene({
      elements: api.getSceneElementsIncludingDeleted().map((element) => newElementWith(element, { isDeleted: true })),
      appState: { viewBackgroundColor: canvasBgFor(null) },
      captureUpdate: CaptureUpdateAction.IMMEDIATELY,
    }),
  image() {
    const appState = api.getAppState();
    return exportToBlob({
      elements: api.getSceneElements(),
      appState: { ...appState, exportBackground: true, exportWithDarkMode: appState.theme === 'dark' },
      files: api.getFiles(),
      mimeType: 'image/png',
    });
  },
  endInner() {
    const state = api.getAppState();
    if (state.editingTextElement && document.activeElement instanceof HTMLElement) document.activeElement.blur();
    else if (state.multiElement) api.setActiveTool({ type: 'selection' });
    // This menu is no part of the board's state.
    else if (partOfBoard('.App-toolbar__extra-tools-dropdown'))
      partOfBoard('.App-toolbar__extra-tools-trigger')?.click();
    else if (Object.keys(NOTHING_OPEN).some((key) => state[key as keyof typeof NOTHING_OPEN])) {
      api.updateScene({ appState: NOTHING_OPEN });
      // The focus would go with what closes, and the board hears keys only while it has it.
      partOfBoard('.excalidraw-container')?.focus();
    } else return false;
    return true;
  },
});

interface Props {
  scene: DrawingScene | null;
  theme: ResolvedTheme;
  onReady: (board: Whiteboard) => void;
  onChange: () => void;
}

const UI_OPTIONS = { canvasActions: { loadScene: false, saveToActiveFile: false, toggleTheme: false } };

/** The drawing board. It is heavy: load it when somebody draws. */
export function WhiteboardCanvas({ scene, theme, onReady, onChange }: Props) {
  return (
    <Excalidraw
      initialData={{
        elements: scene?.elements ?? [],
        files: scene?.files ?? {},
        appState: { viewBackgroundColor: canvasBgFor(scene?.appState?.viewBackgroundColor) },
        scrollToContent: true,
      }}
      theme={theme}
      UIOptions={UI_OPTIONS}
      autoFocus
      excalidrawAPI={(api) => onReady(whiteboardOf(api))}
      onChange={onChange}
    >
      <MainMenu>
        <MainMenu.DefaultItems.SaveAsImage />
        <MainMenu.DefaultItems.Help />
        <MainMenu.Separator />
        <MainMenu.DefaultItems.ChangeCanvasBackground />
      </MainMenu>
    </Excalidraw>
  );
}
