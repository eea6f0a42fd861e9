const POLITE = '(?:no|oh|ok|okay|please|wait|sorry|actually|can|could|would|you|and|now|then|just)';
const WHAT =
  '(?:that|this|it|them|these|those|all|everything|of|the|your|my|last|latest|previous|changes?|one|before|too|edits?|commit|step|work|what|you|just|did|have|done|back|again|please|now|thanks?)';
const UNDO = new RegExp(
  `^\\W*(?:${POLITE}\\W+)*(?:(?:undo|revert|discard|roll ?back)(?:\\W+${WHAT})*|(?:take|roll|put) (?:that|this|it|them|everything) back(?:\\W+${WHAT})*)\\W*$`,
  'i',
);

/** Whether a message only wants the agent's last changes gone. "Revert the footer to two columns" is work of its own. */
export const asksToUndo = (text: string): boolean => text.length < 120 && UNDO.test(text);
