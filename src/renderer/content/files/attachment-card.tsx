/*
 * Draws attached files, either as a picture that opens on a press or as a chip with a mark, a name
 * and a detail. AttachmentCard chooses between them by what useThumb returns: an address, null
 * while one is awaited, or undefined for no picture. A picture that fails to show turns into
 * undefined too, which brings back the chip with its glyph. Null and undefined must therefore stay
 * apart all the way from useThumb to Thumb.
 */
import { X } from 'lucide-react';
import { type ReactNode, useContext, useState } from 'react';
import { cn } from '../../lib/cn';
import { WordsOnlyContext } from '../../lib/drawn-later';
import { formatBytes } from '../../lib/format-bytes';
import { useResource } from '../../lib/resource';
import { useObjectUrl } from '../../lib/use-object-url';
import { directFileUrl } from '../media/media-address';
import { FileGlyph } from './file-glyph';
import type { ViewerFile } from './file-viewer';

const isPicture = (file: ViewerFile) => file.mime.startsWith('image/');

/** The address of a file's small picture: null while it is on its way, undefined when there is none. */
function useThumb(file: ViewerFile, thumbUrl?: string): string | null | undefined {
  // Find in page draws each row of a long list once, for its words.
  const isOnlyRead = useContext(WordsOnlyContext);
  // The caller's picture comes first; a direct address is sought just for pictures. The file
  // itself is loaded when neither gives one.
  const known = thumbUrl ?? (isPicture(file) ? directFileUrl(file.url) : undefined);
  const loads = isPicture(file) && !known && !isOnlyRead;
  const { data: blob, error } = useResource(loads ? file.id : null, () => file.load());
  // Null, not undefined, while the blob or its address is missing, so that the place for the
  // picture is held.
  const loaded = useObjectUrl(blob) ?? null;
  // A row drawn for its words takes the same shape, picture or chip, but starts no load and shows
  // no image.
  if (isOnlyRead) return known || isPicture(file) ? null : undefined;
  // After a failed load, known has no address in it, because loading starts only without one.
  return loads && !error ? loaded : known;
}

interface ThumbProps {
  src: string | null;
  name: string;
  onError: () => void;
  className: string;
}

/** Fills its place, which it has from the start; a picture that is smaller keeps its size. */
function Thumb({ src, name, onError, className }: ThumbProps) {
  // Both sides must be smaller than the place. In one of 192 by 144, a picture of 100 by 100 keeps
  // its size, while one of 300 by 100 is scaled to cover and cropped.
  const [small, setSmall] = useState(false);
  if (!src) return <span className={cn('block bg-control', className)} />;
  return (
    <img
      src={src}
      alt={name}
      onError={onError}
      onLoad={({ currentTarget: { naturalWidth, naturalHeight, clientWidth, clientHeight } }) =>
        setSmall(naturalWidth < clientWidth && naturalHeight < clientHeight)
      }
      className={cn('block bg-control', small ? 'object-none' : 'object-cover', className)}
    />
  );
}

interface ChipProps {
  name: string;
  /** The line under the name. */
  detail: string;
  /** 32 px large. */
  mark: ReactNode;
  /**
   * Also what a screen reader says for a chip that opens, with the detail added.
   */
  title?: string;
  /** Nothing happens on a press without it. */
  onOpen?: () => void;
  onRemove?: () => void;
}

/**
 * Placed absolutely, so the parent must be positioned. It sits beside the opening button, not
 * inside it: buttons can't nest, and a press here mustn't open the file.
 */
function RemoveButton({ name, onRemove, className }: { name: string; onRemove: () => void; className?: string }) {
  return (
    <button
      type="button"
      aria-label={`Remove ${name}`}
      onClick={onRemove}
      className={cn(
        'absolute inline-flex size-5 items-center justify-center rounded-full text-muted transition-colors duration-(--time-hover) before:absolute before:-inset-1 hover:bg-control-strong hover:text-ink',
        className,
      )}
    >
      <X size={12} strokeWidth={2} />
    </button>
  );
}

/** Something that is attached, by its mark and its name. */
export function AttachmentChip({ name, detail, mark, title, onOpen, onRemove }: ChipProps) {
  // The wider padding on the right keeps a long name from running under the remove button.
  const look = cn(
    'flex w-full items-center gap-2.5 rounded-lg border border-line bg-surface p-1.5 text-left',
    onRemove ? 'pr-7' : 'pr-3',
  );
  // The space between the two blocks isn't seen, but keeps name and detail apart as words when the
  // text is read out of the page.
  const content = (
    <>
      {mark}
      <span className="min-w-0">
        <span className="block truncate text-sm font-medium text-ink">{name}</span>{' '}
        {detail && <span className="block text-[10px] leading-3.5 text-muted">{detail}</span>}
      </span>
    </>
  );
  return (
    <div className="relative max-w-60">
      {onOpen ? (
        <button
          type="button"
          title={title}
          aria-label={title && detail ? `${title}, ${detail}` : title}
          onClick={onOpen}
          className={cn(look, 'transition-colors duration-(--time-hover) hover:border-line-strong')}
        >
          {content}
        </button>
      ) : (
        <div title={title} className={look}>
          {content}
        </div>
      )}
      {onRemove && <RemoveButton name={name} onRemove={onRemove} className="top-1 right-1" />}
    </div>
  );
}

interface CardProps {
  file: ViewerFile;
  /** A picture of it that the caller has at hand. */
  thumbUrl?: string;
  onOpen: () => void;
  /**
   * Offered on chips and on compact squares; a large picture has no button for it.
   */
  onRemove?: () => void;
  /** In a composer: pictures are small squares. */
  compact?: boolean;
}

/** A file: pictures show themselves, others their kind and size. */
export function AttachmentCard({ file, thumbUrl, onOpen, onRemove, compact = false }: CardProps) {
  const { name } = file;
  const address = useThumb(file, thumbUrl);
  // Holds the address that failed, so a different one is tried afresh.
  const [broken, setBroken] = useState<string>();
  const src = address && address === broken ? undefined : address;
  const label = `Preview ${name}`;
  // False when there is no picture, which lets the chip fall back to the glyph; null still draws
  // the empty place.
  const thumb = (className: string) =>
    src !== undefined && (
      <Thumb src={src} name={name} onError={() => setBroken(src ?? undefined)} className={className} />
    );

  // In a composer, a file that isn't a picture stays a chip even with a thumbUrl, which then fills
  // its small mark.
  if (src !== undefined && (!compact || isPicture(file))) {
    return (
      <div className="relative">
        <button
          type="button"
          title={label}
          aria-label={label}
          onClick={onOpen}
          className="block overflow-hidden rounded-lg border border-line transition-colors duration-(--time-hover) hover:border-line-strong"
        >
          {thumb(compact ? 'size-14' : 'h-36 w-48')}
        </button>
        {compact && onRemove && (
          <RemoveButton
            name={name}
            onRemove={onRemove}
            className="-top-1.5 -right-1.5 border border-line bg-raised text-ink shadow-raised"
          />
        )}
      </div>
    );
  }
  // Sizes are rounded to whole numbers of at least 1: 0.2 becomes 1, and 12.4 becomes 12.
  return (
    <AttachmentChip
      name={name}
      detail={formatBytes(file.size, (kb) => String(Math.max(1, Math.round(kb))))}
      mark={
        <span className="flex size-8 shrink-0 items-center justify-center overflow-hidden rounded-md bg-control">
          {thumb('size-full') || <FileGlyph name={name} />}
        </span>
      }
      title={label}
      onOpen={onOpen}
      onRemove={onRemove}
    />
  );
}
