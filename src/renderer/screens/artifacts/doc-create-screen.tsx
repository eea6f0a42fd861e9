import { useId } from 'react';
import { docPath } from '../../../common/docs';
import { fetchRooms } from '../../api/rooms';
import { Breadcrumb } from '../../kit/breadcrumb';
import { Choice } from '../../kit/choice';
import { StatusLine } from '../../kit/settings/status-line';
import { useResource } from '../../lib/resource';
import { useRouter } from '../../navigation/router';
import { useNewThing } from '../../state/drafts';
import { DocEditor } from '../../widgets/docs/doc-editor';
import { ArtifactsFrame, useArtifactsWorkspace } from './artifacts-frame';

const NO_ROOM = { roomId: '' };

export function DocCreateScreen() {
  const { workspace, teamId, orgQuery } = useArtifactsWorkspace();
  const { scope } = workspace;
  const router = useRouter();
  const rooms = useResource(scope, (orgId) => fetchRooms({ orgId }));
  const choice = useNewThing('doc', teamId, NO_ROOM, { roomId: false });
  const { roomId } = choice.value;
  const roomField = useId();
  const listHref = `/artifacts${orgQuery}`;

  return (
    <ArtifactsFrame workspace={workspace}>
      <Breadcrumb
        chevrons
        crumbs={[{ label: 'Artifacts', href: listHref }, { label: 'Docs', href: listHref }, { label: 'New' }]}
      />
      <div className="mb-3 flex items-center gap-3">
        <label htmlFor={roomField} className="shrink-0 text-ui font-medium text-secondary">
          Room (optional)
        </label>
        <Choice
          id={roomField}
          value={roomId}
          disabled={rooms.loading}
          // One that was chosen before, and isn't listed any more or not yet. Without it the whole team would see the doc.
          empty="The chosen room"
          options={[['', 'No room'], ...(rooms.data ?? []).map(({ id, name }) => [id, name] as const)]}
          onChange={(roomId) => choice.change({ roomId })}
          boxClassName="w-60 shrink-0"
        />
        <StatusLine error={rooms.error} />
      </div>
      <div className="min-h-0 flex-1 overflow-hidden rounded-lg border border-line">
        <DocEditor
          roomId={roomId || undefined}
          orgId={teamId}
          onSaved={({ id }) => router.push(docPath(id))}
          onCancel={() => router.push(listHref)}
        />
      </div>
    </ArtifactsFrame>
  );
}
