/** The limits of visuals that the pages need too. Apart from the catalog, so that its schemas stay out of the pages. */

export const GENERATIVE_UI_MAX_ELEMENTS = 200;
export const GENERATIVE_UI_CHART_HEIGHT = 220;
export const HEX_COLOR = /^#[0-9a-fA-F]{6}$/;
