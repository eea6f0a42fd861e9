import { type CSSProperties, type ReactNode, useState } from 'react';
import { cn } from '../lib/cn';

interface Props {
  src?: string | null;
  className?: string;
  style?: CSSProperties;
  loading?: 'lazy';
  /** Stands in without an address, and for one that failed to load. */
  fallback: ReactNode;
}

/** A picture from outside. An address that failed isn't asked for again while it stays the same. */
export function Picture({ src, className, style, loading, fallback }: Props) {
  const [failed, setFailed] = useState<string | null>(null);
  const address = src?.trim();
  if (!address || address === failed) return fallback;
  return (
    <img
      src={address}
      alt=""
      loading={loading}
      draggable={false}
      referrerPolicy="no-referrer"
      className={cn('shrink-0 object-cover', className)}
      style={style}
      onError={() => setFailed(address)}
    />
  );
}
