/*
 * Shows one file in the view that fits its kind, or offers a download where that can't be done.
 * The kind comes from the name and the type, and decides the size limit and whether the blob is
 * read as text. Pictures, players and PDFs work from objectUrl, spreadsheets from the blob, the
 * rest from the decoded text. The checks run in order: what can't be shown, is too large or failed
 * to read leaves first, and what hasn't arrived yet falls through to the loading line.
 */
import { Download, Package } from 'lucide-react';
import { useMemo, useState } from 'react';
import { decodeText } from '../../../common/decode-text';
import { Button } from '../../kit/button';
import { formatBytes } from '../../lib/format-bytes';
import { withoutTerminalCodes } from '../../lib/terminal-codes';
import { useObjectUrl } from '../../lib/use-object-url';
import { useOfBlob } from '../../lib/use-of-blob';
import { CodeView } from '../code/code-view';
import { artifactExtension, highlightLanguageFor } from '../code/highlight-language';
import { previewKindForFile, previewSizeLimit } from './file-kind';
import { HtmlPreview } from './html-preview';
import { MarkdownPreview } from './markdown-preview';
import { parseDelimitedText, separatorOf } from './parse-delimited-text';
import { SpreadsheetView } from './spreadsheet-view';
import { TableView } from './table-view';

interface FallbackProps {
  name: string;
  sizeBytes: number;
  reason: string;
  downloading: boolean;
  onDownload: () => void;
}

export function Fallback({ name, sizeBytes, reason, downloading, onDownload }: FallbackProps) {
  return (
    <div className="flex h-full flex-col items-center justify-center gap-1 px-6 py-10 text-center">
      <Package size={24} strokeWidth={1.5} className="mb-2 text-faint" />
      <p className="max-w-full font-medium break-words text-ink">{name}</p>
      <p className="text-sm text-muted">
        {formatBytes(sizeBytes) || '—'} · {reason}
      </p>
      <Button icon={Download} busy={downloading} onClick={onDownload} className="mt-3">
        Download
      </Button>
    </div>
  );
}

/** The browser's own viewer, which runs what it is given: a file of another type than it claims stays a PDF to it. */
function PdfView({ name, blob, url }: { name: string; blob?: Blob | null; url: string }) {
  // Kept between renders, since a new Blob each time would hand useObjectUrl a different object on
  // every render.
  const typed = useMemo(() => blob && new Blob([blob], { type: 'application/pdf' }), [blob]);
  const own = useObjectUrl(typed);
  // A blob: address carries the type of its own blob, so it is swapped for the one typed as PDF;
  // other addresses are used as they are. Until there is an address, no frame is drawn.
  const src = url.startsWith('blob:') ? own : url;
  return src && <iframe src={src} title={name} className="size-full" />;
}

/** A saved log has its colours in it, as the terminal got them. */
const readText = async (blob: Blob) => withoutTerminalCodes(decodeText(new Uint8Array(await blob.arrayBuffer())));

interface Props {
  name: string;
  mime?: string;
  sizeBytes: number;
  /**
   * Text kinds and spreadsheets need it; without it they stay at the loading line.
   */
  blob?: Blob | null;
  /** Where pictures, players and the PDF viewer find the content. */
  objectUrl?: string;
  downloading: boolean;
  onDownload: () => void;
}

/** One file as its kind can be shown; otherwise a way to save it. */
export function ArtifactPreview({ name, mime, sizeBytes, blob, objectUrl, downloading, onDownload }: Props) {
  // An empty mime counts as missing too, and the blob's own type steps in.
  const kind = previewKindForFile(name, mime || blob?.type);
  const fits = sizeBytes <= previewSizeLimit(kind);
  const isText = kind === 'markdown' || kind === 'code' || kind === 'csv' || kind === 'html';
  // A file over its limit, or one that isn't text, passes null here, so its bytes aren't decoded.
  const { data: text, error } = useOfBlob(fits && isText ? blob : null, readText, 'Failed to read file');
  // Parsed again when the text, kind or name changes, not when the download button turns busy. A
  // tsv file is split at tabs whatever it holds; for others the separator is worked out from the
  // text.
  const table = useMemo(
    () =>
      kind === 'csv' && text !== undefined
        ? parseDelimitedText(text, artifactExtension(name) === 'tsv' ? '\t' : separatorOf(text))
        : null,
    [kind, text, name],
  );
  // Not every kind of picture or recording is one that the browser can read.
  const [unreadable, setUnreadable] = useState<string>();
  // The address that failed is remembered rather than a flag, so another objectUrl gets a try of
  // its own.
  const source = { src: objectUrl, onError: () => setUnreadable(objectUrl) };

  const instead = (reason: string) => (
    <Fallback name={name} sizeBytes={sizeBytes} reason={reason} downloading={downloading} onDownload={onDownload} />
  );
  // Without the first objectUrl test, undefined would equal undefined, and every file without an
  // address would land here.
  if (kind === 'download' || (objectUrl && objectUrl === unreadable)) {
    return instead('preview not available — download to open');
  }
  if (!fits) return instead('file too large to preview — download instead');
  if (error) return instead(error);
  if (objectUrl) {
    if (kind === 'image') {
      return (
        <div className="flex size-full items-center justify-center p-4">
          <img {...source} alt={name} className="max-h-full max-w-full object-contain" />
        </div>
      );
    }
    if (kind === 'video') {
      // The key gives a new address a new player, so position and state don't carry over from the
      // last file.
      return <video key={objectUrl} {...source} controls playsInline className="size-full bg-black object-contain" />;
    }
    if (kind === 'audio') {
      return (
        <div className="flex size-full items-center justify-center p-6">
          <audio key={objectUrl} {...source} controls className="w-full max-w-120" />
        </div>
      );
    }
    if (kind === 'pdf') return <PdfView name={name} blob={blob} url={objectUrl} />;
  }
  if (kind === 'spreadsheet' && blob) return <SpreadsheetView blob={blob} />;
  if (table) return <TableView {...table} />;
  // An empty string is text that was read, unlike undefined, which means that it is still to come.
  if (text === '') return <p className="p-4 text-muted">Empty file.</p>;
  if (text !== undefined) {
    if (kind === 'html') return <HtmlPreview html={text} title={name} />;
    if (kind === 'markdown') return <MarkdownPreview text={text} />;
    return <CodeView text={text} language={highlightLanguageFor(name)} />;
  }
  return <p className="animate-late p-4 text-muted">Loading preview…</p>;
}
