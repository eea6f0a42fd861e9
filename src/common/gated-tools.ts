/** What the check in an agent tool and the server's gate both need to know of the tools' calls. */

/** The tools that only read files. */
export const READING_TOOL = /^(read|grep|glob|view_image)$/i;

/** The arguments in which a file tool names its file or folder. */
export const PATH_KEYS = ['file_path', 'filePath', 'path', 'target_file', 'notebook_path', 'notebookPath'];
