// What the programs beside this share with the app, which writes the values themselves into the file that they import.
export { MAX_CALL_BYTES, PATH_KEYS, READING_TOOL } from '../../../../common/gated-tools';
export { MAX_EDIT_BYTES } from '../../edits/edit-store';
