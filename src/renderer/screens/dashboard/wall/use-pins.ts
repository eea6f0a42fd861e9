import { useCallback, useEffect, useState } from 'react';
import { useSearchParams } from '../../../api/tab-nav';
import { useChangeSearch } from '../../../navigation/use-change-search';
import {
  pinnable,
  readBoardFocusRoomId,
  readBoardRoomIds,
  writeBoardFocusRoomId,
  writeBoardRoomIds,
} from '../board-storage';

const idsIn = (parameter: string) => pinnable(parameter.split(',').map((id) => id.trim()));

/** The Wall's rooms and the one in front. Storage is read once; rooms that the address names go first. */
export function usePins() {
  const asked = useSearchParams().get('rooms') ?? '';
  const changeSearch = useChangeSearch();
  const [ids, setIds] = useState(() => pinnable([...idsIn(asked), ...readBoardRoomIds()]));
  const [chosenId, focus] = useState(readBoardFocusRoomId);
  if (chosenId && !ids.includes(chosenId)) focus(null);

  useEffect(() => {
    const named = idsIn(asked);
    if (named.length === 0) return;
    setIds((held) => pinnable([...named, ...held]));
    changeSearch({ rooms: null });
  }, [asked, changeSearch]);
  useEffect(() => writeBoardRoomIds(ids), [ids]);
  useEffect(() => writeBoardFocusRoomId(chosenId), [chosenId]);

  const add = useCallback((id: string) => setIds((held) => pinnable([...held, id])), []);
  const remove = useCallback((id: string) => setIds((held) => held.filter((other) => other !== id)), []);
  return { ids, focusedId: chosenId, focus, add, remove };
}
