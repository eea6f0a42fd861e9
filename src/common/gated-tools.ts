/** What the check in an agent tool and the server's gate both need to know of the tools' calls. */

/** The tools that only read files. */
export const READING_TOOL = /^(read|grep|glob|view_image)$/i;

/** The arguments in which a file tool names its file or folder. */
export const PATH_KEYS = ['file_path', 'filePath', 'path', 'target_file', 'notebook_path', 'notebookPath'];

/** Several times what a model can write in one answer, and little enough to judge at once. */
export const MAX_CALL_BYTES = 2 * 1024 * 1024;
