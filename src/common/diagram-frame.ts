/** The page of the frame that draws diagrams. It gets no origin, however it is opened, and loads nothing from elsewhere. */
export const DIAGRAM_FRAME = 'diagram.html';
export const DIAGRAM_POLICY =
  "sandbox allow-scripts; default-src 'none'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src data:";

/** What the web page of a doc with diagrams runs. */
export const DOC_DIAGRAMS = 'doc-diagrams.js';
