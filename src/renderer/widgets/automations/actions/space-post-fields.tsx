/*
 * Edits an action that posts a message into a space of a room. The rooms come from the caller as a
 * resource, while the spaces are loaded here for the chosen room. An action without a `spaceId`
 * stands for the `GENERAL` space. Every edit goes to `onChange` as a complete new action.
 */
import type { RunTargetRoom, SpacePostAction } from '../../../../common/automations';
import { GENERAL } from '../../../../common/spaces';
import { fetchSpaces } from '../../../api/spaces';
import { ChoiceField } from '../../../kit/choice';
import { LoadError } from '../../../kit/load-error';
import { type Resource, useResource } from '../../../lib/resource';
import type { TemplatePath } from './event-templates';
import { TemplateField } from './template-field';

interface Props {
  action: SpacePostAction;
  rooms: Resource<RunTargetRoom[]>;
  paths: TemplatePath[];
  onChange: (action: SpacePostAction) => void;
}

export function SpacePostFields({ action, rooms, paths, onChange }: Props) {
  const { roomId, spaceId = GENERAL.id } = action;
  const loaded = useResource(roomId || null, fetchSpaces);
  // After a failed load the default space can still be picked. While nothing has loaded, `space`
  // stays undefined unless it is found here, so the field keeps the stored `spaceId` and the note
  // below says 'the chosen space'.
  const spaces = loaded.data ?? (loaded.error ? [GENERAL] : []);
  // A post whose space was removed goes to the default one.
  const space = spaces.find(({ id }) => id === spaceId) ?? (loaded.data ? GENERAL : undefined);

  // Only one failure is shown at a time, with the rooms first, and its retry reloads just that
  // resource.
  const failed = [rooms, loaded].find(({ error }) => error);
  const noRoom = rooms.data?.length === 0 ? 'No rooms available' : 'Choose a room';
  // Choosing a room clears `spaceId`, because the spaces were loaded for the room before it.
  // Choosing the general space stores undefined, so the default is written in one way only.
  return (
    <>
      <div className="grid gap-3 @md:grid-cols-2">
        <ChoiceField
          label="Room"
          value={roomId}
          empty={rooms.loading ? 'Loading…' : noRoom}
          options={(rooms.data ?? []).map(({ id, name }) => [id, name])}
          onChange={(id) => onChange({ ...action, roomId: id, spaceId: undefined })}
        />
        <ChoiceField
          label="Space"
          value={space?.id ?? spaceId}
          empty={roomId && loaded.loading ? 'Loading spaces…' : 'No spaces'}
          options={spaces.map(({ id, name }) => [id, `#${name}`])}
          onChange={(id) => onChange({ ...action, spaceId: id === GENERAL.id ? undefined : id })}
        />
      </div>
      {failed && <LoadError message={failed.error} onRetry={failed.reload} />}
      <TemplateField
        label="Message"
        rows={3}
        placeholder="Ardix will post this in the space. Type {{event. for suggestions."
        paths={paths}
        value={action.message}
        onChange={(message) => onChange({ ...action, message })}
      />
      <p className="text-sm text-muted">
        Posts in {space ? `#${space.name}` : 'the chosen space'} as Ardix, visible to everyone in the room.
      </p>
    </>
  );
}
