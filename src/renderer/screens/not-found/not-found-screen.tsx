import { ExternalLink } from 'lucide-react';
import { desktop, WEB_URL } from '../../api/platform';
import { usePathname, useSearchParams } from '../../api/tab-nav';
import { Button } from '../../kit/button';
import { Link } from '../../navigation/router';

/** A path that only the web app knows, or none at all. */
export function NotFoundScreen() {
  const pathname = usePathname();
  const query = useSearchParams().toString();
  return (
    <div className="flex min-h-full flex-col items-center justify-center gap-1 p-8 text-center">
      <h1 className="text-lg font-medium text-ink">This page isn't in the desktop app</h1>
      <p className="max-w-120 text-sm break-all text-muted">{pathname}</p>
      <div className="mt-4 flex items-center gap-4">
        <Button
          icon={ExternalLink}
          onClick={() => void desktop.openExternal(WEB_URL + pathname + (query && `?${query}`))}
        >
          Open in browser
        </Button>
        <Link href="/dashboard" className="text-ui text-accent-text hover:underline">
          Back to sessions
        </Link>
      </div>
    </div>
  );
}
