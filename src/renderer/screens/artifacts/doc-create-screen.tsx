import { useId } from 'react';
import { docPath } from '../../../common/docs';
import { fetchRooms } from '../../api/rooms';
import { Breadcrumb } from '../../kit/breadcrumb';
import { Select } from '../../kit/select';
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
        <Select
          id={roomField}
          value={roomId}
          disabled={rooms.loading}
          onChange={(event) => choice.change({ roomId: event.target.value })}
          boxClassName="w-60 shrink-0"
        >
          <option value="">No room</option>
          {rooms.loading && <option disabled>Loading rooms…</option>}
          {rooms.data?.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
          {/* One that was chosen before, and isn't listed any more or not yet. Without it the whole team would see the doc. */}
          {roomId && !rooms.data?.some(({ id }) => id === roomId) && <option value={roomId}>The chosen room</option>}
        </Select>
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
