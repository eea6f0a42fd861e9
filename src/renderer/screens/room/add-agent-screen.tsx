import { useEffect } from 'react';
import { useParams } from '../../api/tab-nav';
import { roomHref } from '../../navigation/room-href';
import { useRouter } from '../../navigation/router';

/** "/room/:id/agents/new" is only another way to the form in the room. */
export function AddAgentScreen() {
  const { id = '' } = useParams();
  const { replace } = useRouter();
  useEffect(() => replace(`${roomHref(id)}?addAgent=1`), [id, replace]);
  return <div className="flex h-full items-center justify-center text-muted">Opening session…</div>;
}
