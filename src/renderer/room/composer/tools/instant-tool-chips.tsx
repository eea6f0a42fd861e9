/*
 * Renders one removable chip for each toolkit that the room's state lists, and nothing while that
 * state has no data. Names and logos come from a lookup shared with the hosted tools menu, so a
 * chip may first show a name made from its id.
 */
import type { RoomInstantState } from '../../../../common/hosted-apps';
import { setRoomInstant } from '../../../api/integrations';
import type { Resource } from '../../../lib/resource';
import { ProviderLogo } from '../../../widgets/logos/provider-logo';
import { AttachChip } from './attach-chip';
import { useAppLooks } from './hosted-app-names';

interface Props {
  orgId: string;
  roomId: string;
  state: Resource<RoomInstantState>;
}

/** The hosted apps that are on in the room. */
export function InstantToolChips({ orgId, roomId, state }: Props) {
  const toolkits = state.data?.toolkits ?? [];
  const lookOf = useAppLooks(orgId, toolkits);
  // The returned state replaces the old one whole, and the chip goes once its toolkit is no longer
  // listed. A rejection skips the update and reaches `AttachChip`, which shows it.
  const turnOff = async (toolkit: string) => {
    const next = await setRoomInstant(orgId, roomId, toolkit, false);
    state.update(() => next);
  };
  return toolkits.map((toolkit) => {
    const { name, logoUrl } = lookOf(toolkit);
    return (
      <AttachChip
        key={toolkit}
        icon={<ProviderLogo id={toolkit} logoUrl={logoUrl} size={20} />}
        name={name}
        caption="Hosted tool"
        tooltip={`${name} hosted actions are on for this team`}
        removeLabel={`Turn off ${name}`}
        removeTitle="Turn off"
        onRemove={() => turnOff(toolkit)}
      />
    );
  });
}
