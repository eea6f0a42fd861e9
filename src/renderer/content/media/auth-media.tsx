import { ImageDown, Maximize2 } from 'lucide-react';
import { type ReactNode, useContext, useState } from 'react';
import { fetchRoomUploadBlob } from '../../api/room-files';
import { cn } from '../../lib/cn';
import { WordsOnlyContext } from '../../lib/drawn-later';
import { useResource } from '../../lib/resource';
import { useObjectUrl } from '../../lib/use-object-url';
import {
  artifactFileName,
  directFileUrl,
  isArtifactPath,
  otherSiteOf,
  parseAuthedArtifact,
  parseRoomUpload,
} from './media-address';
import { loadViewerBlob, roomViewerKey, viewerBlobAtHand } from './viewer-blobs';

/** A room's upload that a person wants to see in the file viewer. */
interface UploadToOpen {
  roomId: string;
  fileId: string;
  name: string;
  /** Its address, when it opens without signing in. */
  url?: string;
}

/** The same for a file that an agent or a run made. */
interface ArtifactToOpen {
  address: string;
  name: string;
}

export type FileToOpen = UploadToOpen | ArtifactToOpen;

interface Props {
  src: string;
  kind: 'img' | 'video';
  alt?: string;
  /** The author may still be making the files that the text names. */
  pendingArtifacts?: boolean;
  /** An agent wrote the address, which may carry data to another site: nothing is loaded from there unasked. */
  byAgent?: boolean;
  onOpenUpload?: (upload: UploadToOpen) => void;
  /** What stands for a file that arrived, but that the browser can't show. */
  instead?: ReactNode;
}

interface Size {
  width: number;
  height: number;
}

/** How large each picture is, so that one which is drawn again takes its place before it has loaded. */
const sizes = new Map<string, Size>();
/** The addresses of agents that the person has let load, as long as the window is open. */
const wanted = new Set<string>();
const MAX_HEIGHT = 420;

const fitted = ({ width, height }: Size) => ({
  width: Math.round(width * Math.min(1, MAX_HEIGHT / height)),
  aspectRatio: `${width} / ${height}`,
});

/** The file behind an address that needs signing in, from the downloads that all viewers share. */
function useAuthedFile(src: string) {
  const upload = parseRoomUpload(src);
  const load = upload ? () => fetchRoomUploadBlob(upload.roomId, upload.fileId) : parseAuthedArtifact(src);
  const key = upload ? roomViewerKey(upload.roomId, upload.fileId) : src;
  const { data, error } = useResource(load && key, (key) => loadViewerBlob(key, load!));
  const url = useObjectUrl(load && (data ?? viewerBlobAtHand(key)));
  return { upload, needsSignIn: load !== null, url, failed: error !== '' };
}

const Line = ({ children }: { children: ReactNode }) => <span className="block text-sm text-muted">{children}</span>;

/** A picture or video of a text, fetched with the person's sign-in where its address needs that. */
export const AuthMedia = (props: Props) => !useContext(WordsOnlyContext) && <ShownMedia {...props} />;

function ShownMedia({ src, kind, alt = '', pendingArtifacts = false, byAgent, onOpenUpload, instead }: Props) {
  const { upload, needsSignIn, url, failed } = useAuthedFile(src);
  const [broken, setBroken] = useState<string>();
  const [size, setSize] = useState(() => sizes.get(src));
  const [isWanted, setWanted] = useState(() => wanted.has(src));
  const what = kind === 'video' ? 'Video' : 'Image';
  const name = alt.trim();

  if (!needsSignIn && isArtifactPath(src)) {
    return (
      <Line>
        {pendingArtifacts ? `Loading ${what.toLowerCase()}…` : `Couldn't fetch ${artifactFileName(src)} from the agent`}
      </Line>
    );
  }
  const site = byAgent && !needsSignIn && !isWanted ? otherSiteOf(src) : undefined;
  if (site) {
    const load = () => {
      wanted.add(src);
      setWanted(true);
    };
    return (
      <button
        type="button"
        onClick={load}
        title={src}
        className="my-1 inline-flex max-w-full items-center gap-1.5 rounded-md border border-line bg-control px-2 py-1 text-sm text-secondary hover:text-ink"
      >
        <ImageDown size={14} className="shrink-0" />
        <span className="truncate">
          Load {name || what.toLowerCase()} from {site}
        </span>
      </button>
    );
  }
  const shown = needsSignIn ? url : src;
  const isUnreadable = shown !== undefined && shown === broken;
  if (isUnreadable && instead) return instead;
  if (failed || isUnreadable) return <Line>{name ? `Couldn't load ${name}` : `${what} unavailable`}</Line>;
  const box = size && fitted(size);
  if (!shown) {
    return (
      <span
        className="my-1 block h-24 w-full max-w-full animate-wait rounded-md bg-control"
        style={box && { ...box, height: 'auto' }}
      />
    );
  }

  const open =
    upload && onOpenUpload && (() => onOpenUpload({ ...upload, name: name || what, url: directFileUrl(src) }));
  if (kind === 'video') {
    return (
      <span className="relative my-1 block">
        {/* biome-ignore lint/a11y/useMediaCaption: people's own recordings come without captions */}
        <video
          src={shown}
          controls
          playsInline
          preload="metadata"
          onError={() => setBroken(shown)}
          className="max-h-105 w-full rounded-md bg-black"
        />
        {open && (
          <button
            type="button"
            onClick={open}
            className="absolute top-2 right-2 inline-flex h-7 items-center gap-1.5 rounded-md bg-black/70 px-2 text-sm font-medium text-white hover:bg-black/85"
          >
            <Maximize2 size={14} />
            Open
          </button>
        )}
      </span>
    );
  }
  const picture = (
    <img
      src={shown}
      alt={alt}
      referrerPolicy="no-referrer"
      decoding="async"
      onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) => {
        if (!width || !height) return;
        sizes.set(src, { width, height });
        setSize({ width, height });
      }}
      onError={() => setBroken(shown)}
      style={box}
      className={cn('inline-block h-auto max-h-105 max-w-full rounded-md', !box && 'object-contain')}
    />
  );
  if (!open) return picture;
  return (
    <button
      type="button"
      onClick={open}
      aria-label={`Preview ${name || 'image'}`}
      className="max-w-full cursor-zoom-in"
    >
      {picture}
    </button>
  );
}
