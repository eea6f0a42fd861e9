import { ExternalLink } from 'lucide-react';
import { desktop, WEB_URL } from '../../api/platform';
import { usePathname, useSearchParams } from '../../api/tab-nav';
import { Button } from '../../kit/button';
import { ButtonLink } from '../../kit/button-link';
import { DeadEnd } from '../../kit/dead-end';

/** A path that only the web app knows, or none at all. */
export function NotFoundScreen() {
  const pathname = usePathname();
  const query = useSearchParams().toString();
  return (
    <DeadEnd title="This page isn't in the desktop app" reason={pathname}>
      <Button
        icon={ExternalLink}
        onClick={() => void desktop.openExternal(WEB_URL + pathname + (query && `?${query}`))}
      >
        Open in browser
      </Button>
      <ButtonLink href="/dashboard" variant="ghost">
        Back to sessions
      </ButtonLink>
    </DeadEnd>
  );
}
