import type { Editor } from '@tiptap/core';
import { Selection, TextSelection } from '@tiptap/pm/state';
import type { Speakable } from '../../lib/speakable';

/** Spoken words go in as plain text, in the format of the place where they stand. */
export const speakableEditor = (editor: Editor): Speakable => ({
  /** Every position that holds no character is a line break, so that the editor's positions are the text's. */
  text() {
    const { doc } = editor.state;
    let text = '';
    doc.descendants((node, at) => {
      if (node.isText) text = text.padEnd(at, '\n') + node.text;
    });
    return text.padEnd(doc.content.size, '\n');
  },
  selection() {
    const { $from, $to } = editor.state.selection;
    const { from, to } = TextSelection.between($from, $to);
    return { from, to };
  },
  replace({ from, to }, words) {
    const { tr } = editor.state;
    tr.setSelection(TextSelection.create(tr.doc, from, to)).insertText(words);
    editor.view.dispatch(tr.scrollIntoView());
    return { from: tr.selection.head - words.length, to: tr.selection.head };
  },
  remember() {
    const { doc, selection } = editor.state;
    return () => {
      const { tr } = editor.state;
      tr.replaceWith(0, tr.doc.content.size, doc.content);
      editor.view.dispatch(tr.setSelection(Selection.fromJSON(tr.doc, selection.toJSON())));
    };
  },
});
