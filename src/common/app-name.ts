export const APP_NAME = 'Nuvra';

/** In the home. There lies what a browser stores that can't write to the app's own folder. */
export const OPEN_FOLDER = 'nuvra-browser';
