/*
 * A warning banner whose last sentence depends on the client the machine runs; for a client other
 * than the desktop app, a shell command to copy follows below it.
 */
import type { Machine } from '../../../../common/workspaces';
import { platformConfig } from '../../../api/platform';
import { Banner } from '../../../kit/banner';
import { CopyLine } from '../add/copyable-code';

/** What an early version does worse, and how to replace it. */
export function UpdateAdvice({ machine: { client } }: { machine: Machine }) {
  // A missing client counts as not being the app, so such a machine gets the command too.
  const isApp = client === 'desktop';
  return (
    <div className="flex flex-col gap-2">
      <Banner tone="warning">
        Pulling, switching branches and restoring a stash may overwrite files here that git ignores, and single edits
        can’t be reverted.{' '}
        {isApp
          ? 'Update Nuvra on that computer and start it again.'
          : 'To update Nuvra, run this on the machine while no agent works there:'}
      </Banner>
      {!isApp && <CopyLine command={`curl -fsSL ${platformConfig.publicWebOrigin()}/install.sh | sh`} />}
    </div>
  );
}
