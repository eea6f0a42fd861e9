import { MAX_PINNED_CHARS } from '../../common/ask';
import { maskSecrets } from '../masking/mask-secrets';
import { clip } from '../search/passages';
import type { Found } from './found';

/** The text that a question is asked about, as a source. Undefined for a blank one. */
export function pinnedSource(
  text: string,
  about: Partial<Pick<Found, 'kind' | 'id' | 'title' | 'href' | 'places'>> = {},
): Found | undefined {
  if (!text.trim()) return undefined;
  const { kind = 'selection', id = null, title, href = null, places = [] } = about;
  return {
    kind,
    id,
    title: maskSecrets(title?.trim() || 'Selected text'),
    subtitle: 'The text that the question is about',
    href,
    at: null,
    score: 1,
    text: clip(maskSecrets(text.slice(0, 2 * MAX_PINNED_CHARS)), MAX_PINNED_CHARS),
    places,
    // They chose it themselves.
    authors: () => [],
  };
}
