import { type ClipboardEvent, type DragEvent, type SyntheticEvent, useState } from 'react';

interface Options {
  /** Whether files are taken at the moment. */
  canTake: boolean;
  onFiles: (files: File[]) => void;
}

/** React also passes on the events of portals, such as the whiteboard's, which takes pictures itself. */
const isOwn = ({ currentTarget, target }: SyntheticEvent) => currentTarget.contains(target as Node);
const hasFiles = (event: DragEvent) => isOwn(event) && event.dataTransfer.types.includes('Files');

/**
 * Programs for texts and tables add a picture of what was copied, so their text counts. File managers add the names or
 * paths of the files.
 */
const namesOnly = (text: string, files: File[]) =>
  text.split(/[\r\n]+/).every((line) => !line || files.some(({ name }) => line.normalize().endsWith(name.normalize())));

/** Files that are dropped on an element or pasted into it. Give it `handlers`. */
export function useGivenFiles({ canTake, onFiles }: Options) {
  const [isOver, setOver] = useState(false);
  const hold = (event: DragEvent) => {
    if (!hasFiles(event)) return;
    // Else the page would open the file.
    event.preventDefault();
    setOver(canTake);
  };
  const handlers = {
    onDragEnter: hold,
    onDragOver: hold,
    onDragLeave({ currentTarget, relatedTarget }: DragEvent<HTMLElement>) {
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setOver(false);
    },
    onDropCapture(event: DragEvent) {
      if (!hasFiles(event)) return;
      event.preventDefault();
      event.stopPropagation();
      setOver(false);
      if (canTake) onFiles([...event.dataTransfer.files]);
    },
    onPasteCapture(event: ClipboardEvent) {
      const files = [...event.clipboardData.files];
      const text = event.clipboardData.getData('text/plain');
      if (!isOwn(event) || files.length === 0 || !namesOnly(text, files) || !canTake) return;
      event.preventDefault();
      event.stopPropagation();
      onFiles(files);
    },
  };
  return { isOver, handlers };
}
