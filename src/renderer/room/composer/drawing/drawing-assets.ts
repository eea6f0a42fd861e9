// Read as the board's module loads: its fonts come from us.
Object.assign(window, { EXCALIDRAW_ASSET_PATH: '/' });

export {};
