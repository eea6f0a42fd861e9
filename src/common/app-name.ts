export const APP_NAME = 'Nuvra';
