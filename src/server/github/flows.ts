import type { Begun } from '../accounts/way-back';
import { codesIn } from '../core/codes';

/** A way through GitHub's site that somebody has begun for a workspace. */
export interface Flow extends Begun {
  kind: 'oauth' | 'app';
}

export const FLOW_MS = 10 * 60_000;
export const flows = codesIn<Flow>('github_flows', 'state_hash');
