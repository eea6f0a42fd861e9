import { platformConfig } from '../../api/platform';
import { cn } from '../../lib/cn';

/** Whether nobody else's computer could open a link to this workspace. */
function areLinksLocal(): boolean {
  const address = platformConfig.publicWebOrigin();
  return (
    URL.canParse(address) &&
    /^(([\w-]+\.)*localhost|0\.0\.0\.0|127(\.\d+){3}|\[::1?\])$/.test(new URL(address).hostname)
  );
}

/** Stands beside one link. */
export const linkReach = (): string | undefined => (areLinksLocal() ? 'This computer only' : undefined);

/** Stands where links are made for others. */
export function LocalLinkNote({ className }: { className?: string }) {
  if (!areLinksLocal()) return null;
  return (
    <p className={cn('text-sm text-muted', className)}>
      Links work only on this computer, where your server runs. To bring others in, run one for your team:{' '}
      <code className="font-mono">docs/server.md</code> in Nuvra’s folder says how.
    </p>
  );
}
