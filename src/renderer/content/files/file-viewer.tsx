/*
 * Shows one file of a list in a dialog, with saving, retrying and steps to its neighbours.
 * `FileViewer` finds the current file by id and leaves changing it to the caller through
 * `onActiveId`. `OpenFile` draws it with what `useFile` provides: the content, an address to show
 * it from, and the state of loading and saving. Both states hang on one key made from the file, so
 * moving on to another starts afresh without remounting the dialog.
 */
import { Check, ChevronLeft, ChevronRight, Download, LoaderCircle, X } from 'lucide-react';
import { type ComponentProps, useEffect, useRef, useState } from 'react';
import { Button } from '../../kit/button';
import { IconButton } from '../../kit/icon-button';
import { Modal } from '../../kit/modal';
import { cn } from '../../lib/cn';
import { formatBytes } from '../../lib/format-bytes';
import { useKeyDown } from '../../lib/on-view';
import { failureText, useResource } from '../../lib/resource';
import { saveBlob } from '../../lib/save-blob';
import { scrollInRow } from '../../lib/scroll-in-row';
import { useAction } from '../../lib/use-action';
import { useObjectUrl } from '../../lib/use-object-url';
import { directFileUrl } from '../media/media-address';
import { ArtifactPreview } from './artifact-preview';
import { FileGlyph } from './file-glyph';
import { previewKindForFile, previewKindLabel } from './file-kind';

/** A file that knows how to download itself. */
export interface ViewerFile {
  /** Its identity within a list. */
  id: string;
  name: string;
  /** Empty when unknown. */
  mime: string;
  /** In bytes; 0 when unknown. */
  size: number;
  /** The address under which it is stored. */
  url?: string;
  /**
   * Can be called more than once for the same file: on opening, on each retry, and on saving while
   * the content isn't there yet.
   */
  load: () => Promise<Blob>;
}

interface Props {
  files: readonly ViewerFile[];
  /**
   * A missing or unknown id shows the first file.
   */
  activeId?: string;
  /** Asked to show another file; without it the viewer stays with this one. */
  onActiveId?: (id: string) => void;
  onClose: () => void;
}

/**
 * The browser can show these kinds straight from an address. For the others the preview waits
 * until the content is loaded.
 */
const SHOWN_FROM_ADDRESS = ['image', 'video', 'audio', 'pdf'];

/**
 * Makes any failure an Error with a text fit to be shown; one without a message gets the general
 * sentence.
 */
async function loadFile(file: ViewerFile): Promise<Blob> {
  try {
    return await file.load();
  } catch (error) {
    throw new Error(failureText(error, "Couldn't open this file"));
  }
}

/** The current file's content, where it is shown from, and saving it. */
function useFile(file: ViewerFile) {
  // Part of the key below, so raising it makes `useResource` load again although the file is the
  // same.
  const [attempt, setAttempt] = useState(0);
  const direct = directFileUrl(file.url);
  // Goes by the file's own type and not the Blob's, since the choice has to stand before anything
  // is loaded.
  const fromAddress = direct !== undefined && SHOWN_FROM_ADDRESS.includes(previewKindForFile(file.name, file.mime));
  // Built from values because callers may create new file objects on each render, which would
  // restart the load if identity counted. JSON keeps the parts apart, where plain joining could
  // give two files the same key.
  const key = JSON.stringify([file.id, file.name, file.mime, direct, attempt]);
  // Runs even for a file shown from its address, so that its content is usually at hand when it is
  // saved.
  const { data: blob, error: loadError } = useResource(key, () => loadFile(file));
  const objectUrl = useObjectUrl(fromAddress ? null : blob);

  // Shares the key of the load, so "Saved" or an error of one file doesn't stay on when another is
  // shown.
  const save = useAction(key, "Couldn't download this file");
  const download = () =>
    save.run(async () => {
      // Loads again only when the content isn't there yet or failed to load before.
      saveBlob(blob ?? (await file.load()), file.name || 'download');
      return 'Saved';
    });

  // A failed load doesn't matter to a file shown from its address, which needs no Blob. A failed
  // save does show, and takes the place of the preview.
  const error = save.error || (fromAddress ? '' : loadError);
  return {
    blob,
    address: fromAddress ? direct : objectUrl,
    loading: !fromAddress && !blob && !error,
    error,
    saving: save.pending,
    notice: save.notice,
    download: () => void download(),
    retry: () => setAttempt((attempt) => attempt + 1),
  };
}

function headerLine(file: ViewerFile, blob: Blob | null): string {
  // The loaded size wins over the stated one; an empty Blob falls back to the latter. Below 10 KB
  // one decimal is kept, so 10,000 bytes read "9.8 KB", and from there on none.
  const size = formatBytes(blob?.size || file.size, (kb) => kb.toFixed(kb < 10 ? 1 : 0));
  // An unknown size is an empty string and is filtered out, so that the line doesn't begin with a
  // separator.
  return [size, previewKindLabel(previewKindForFile(file.name, file.mime || blob?.type))].filter(Boolean).join(' · ');
}

/** Looks at files one by one: attachments, and what agents and runs made. */
export function FileViewer({ files, activeId, onActiveId, onClose }: Props) {
  // `findIndex` gives -1 for an unknown id, which becomes 0. With an empty list `file` is then
  // undefined, and the dialog opens without content.
  const index = Math.max(
    0,
    files.findIndex(({ id }) => id === activeId),
  );
  const file = files[index];
  return (
    <Modal
      open
      onClose={onClose}
      label={file?.name}
      backdropLabel="Close preview"
      className="inset-x-0 bottom-0 mx-auto flex h-[min(100%,920px)] w-full max-w-[1160px] flex-col overflow-hidden rounded-t-xl border md:inset-y-0 md:my-auto md:h-[min(88%,840px)] md:w-[calc(100%-64px)] md:rounded-xl"
    >
      {(dismiss) =>
        file && <OpenFile files={files} index={index} file={file} onActiveId={onActiveId} dismiss={dismiss} />
      }
    </Modal>
  );
}

/**
 * `file` is the entry of `files` at `index`; the two have to agree, as the steps count from
 * `index`.
 */
interface OpenFileProps {
  files: readonly ViewerFile[];
  index: number;
  file: ViewerFile;
  onActiveId?: (id: string) => void;
  dismiss: () => void;
}

/**
 * A component of its own so that its hooks run only when there is a file. It stays mounted from
 * one file to the next.
 */
function OpenFile({ files, index, file, onActiveId, dismiss }: OpenFileProps) {
  const { blob, address, loading, error, saving, notice, download, retry } = useFile(file);
  const several = files.length > 1;
  const body = useRef<HTMLDivElement>(null);
  // Runs once on opening. If it ran for each file, the focus would jump away from the step button
  // just pressed.
  useEffect(() => body.current?.focus(), []);
  const strip = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the pressed button changes with the file
  useEffect(() => scrollInRow(strip.current, '[aria-pressed=true]'), [index]);
  const go = (step: number) => {
    // Adding the length keeps the remainder from going negative: in a list of 3, a step of -1 from
    // index 0 gives 2 % 3, the last file.
    const next = files[(index + step + files.length) % files.length];
    if (several && next) onActiveId?.(next.id);
  };
  useKeyDown((event) => {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return;
    // The tabs of a workbook use these keys too, and so does a doc or the palette that lies over the viewer.
    const dialog = event.target instanceof Element && event.target.closest('[role=dialog]');
    // The viewer lies in a dialog too, so what counts is whether the dialog around the target
    // contains the viewer's body. A target outside any dialog, such as the window, is let through.
    if (event.defaultPrevented || (dialog && !dialog.contains(body.current))) return;
    // Marks the key as used for listeners that run later, and keeps the browser from scrolling
    // with it.
    event.preventDefault();
    go(event.key === 'ArrowLeft' ? -1 : 1);
  });

  // The spinner, the error and the preview exclude each other, because `loading` is false as soon
  // as there is an error. The preview is therefore mounted only with a Blob or a direct address to
  // show.
  return (
    <>
      <header className="flex items-center gap-3 border-b border-line px-4 py-3">
        <span className="flex size-8 shrink-0 items-center justify-center rounded-md border border-line bg-page">
          <FileGlyph name={file.name} mono />
        </span>
        <div className="min-w-0 flex-1">
          <h2 title={file.name} className="truncate font-medium text-ink">
            {file.name}
          </h2>
          <p className="text-xs text-muted">{headerLine(file, blob)}</p>
        </div>
        {several && (
          <span className="hidden text-sm text-muted tabular-nums sm:inline">
            {index + 1} / {files.length}
          </span>
        )}
        <Button icon={notice ? Check : Download} busy={saving} disabled={loading || error !== ''} onClick={download}>
          {saving ? 'Saving…' : notice || 'Download'}
        </Button>
        <IconButton icon={X} label="Close preview" tooltip="" onClick={dismiss} />
      </header>
      {/* The steps to other files have their own margins. */}
      <div ref={body} tabIndex={-1} className={cn('relative min-h-0 flex-1 bg-page outline-none', several && 'px-12')}>
        {loading && (
          <div className="absolute inset-0 flex items-center justify-center">
            <LoaderCircle size={20} aria-label="Loading" className="animate-spin text-muted" />
          </div>
        )}
        {error && (
          <div className="flex h-full flex-col items-center justify-center gap-1 px-6 text-center">
            <p className="font-medium break-words text-ink">{file.name}</p>
            <p className="text-sm text-danger-text">{error}</p>
            <Button className="mt-3" onClick={retry}>
              Try again
            </Button>
          </div>
        )}
        {!loading && !error && (
          <ArtifactPreview
            name={file.name}
            mime={file.mime || blob?.type}
            sizeBytes={blob?.size || file.size}
            blob={blob}
            objectUrl={address}
            downloading={saving}
            onDownload={download}
          />
        )}
        {several && (
          <>
            <Step icon={ChevronLeft} label="Previous file" className="left-2" onClick={() => go(-1)} />
            <Step icon={ChevronRight} label="Next file" className="right-2" onClick={() => go(1)} />
          </>
        )}
      </div>
      {several && (
        <div ref={strip} className="relative flex shrink-0 gap-1.5 overflow-x-auto border-t border-line px-3 py-2">
          {files.map(({ id, name }, i) => (
            <button
              key={id}
              type="button"
              title={name}
              aria-pressed={i === index}
              onClick={() => onActiveId?.(id)}
              className={cn(
                'inline-flex h-7 max-w-45 shrink-0 items-center gap-1.5 rounded-md px-2 text-sm transition-colors duration-(--time-hover)',
                i === index ? 'bg-control text-ink' : 'text-muted hover:bg-control hover:text-ink',
              )}
            >
              <FileGlyph name={name} mono />
              <span className="truncate">{name}</span>
            </button>
          ))}
        </div>
      )}
    </>
  );
}

/**
 * `tooltip` comes after the spread, so a caller can't set one. `className` is taken out first so
 * that it adds to the placement here instead of replacing it.
 */
function Step({ className, ...button }: ComponentProps<typeof IconButton>) {
  return (
    <IconButton
      {...button}
      tooltip=""
      className={cn(
        'absolute top-1/2 -translate-y-1/2 rounded-full border border-line bg-raised text-ink shadow-pop',
        className,
      )}
    />
  );
}
