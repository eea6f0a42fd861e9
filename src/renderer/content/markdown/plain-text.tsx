import { memo } from 'react';
import { outOfView } from '../code/in-pieces';

const PIECE = 8000;
const CHARACTERS_PER_LINE = 80;
const LINE_PX = 20;

/** Cut between lines where there are any. */
function piecesOf(text: string): string[] {
  const pieces: string[] = [];
  for (let at = 0; at < text.length; ) {
    const most = text.slice(at, at + PIECE);
    const piece = most.length < PIECE ? most : most.slice(0, most.lastIndexOf('\n') + 1) || most;
    pieces.push(piece);
    at += piece.length;
  }
  return pieces;
}

/** Text as it was written, of any length: only the pieces near the view are laid out. */
export const PlainText = memo(function PlainText({ text }: { text: string }) {
  if (text.length <= PIECE) return <p className="mt-2.5 whitespace-pre-wrap">{text}</p>;
  return (
    <div className="mt-2.5 whitespace-pre-wrap">
      {piecesOf(text).map((piece, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a growing text only adds pieces at its end
        <p key={i} style={outOfView((piece.length / CHARACTERS_PER_LINE) * LINE_PX)}>
          {piece}
        </p>
      ))}
    </div>
  );
});
