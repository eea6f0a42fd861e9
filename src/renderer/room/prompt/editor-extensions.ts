import { Mark } from '@tiptap/core';
import { StarterKit } from '@tiptap/starter-kit';

/** Where links of a prompt may lead; "mention:" and in-app paths come from stored texts. */
export const isLinkTarget = (url: string) => /^(https?:\/\/|mailto:|tel:|mention:|\/)/i.test(url);

/**
 * Markdown that the editor has no form for, such as a heading or a table. Its source stands in the text and is written
 * back as it was.
 */
const AsWritten = Mark.create({
  name: 'asWritten',
  excludes: '_',
  keepOnSplit: false,
  parseHTML: () => [{ tag: 'span[data-as-written]' }],
  renderHTML: () => ['span', { 'data-as-written': '', class: 'text-muted' }, 0],
});

const Kit = StarterKit.extend({
  addExtensions() {
    const extensions = this.parent?.() ?? [];
    // Text typed at either end of a link doesn't join it.
    return extensions.map((each) => (each.name === 'link' ? each.extend({ inclusive: false }) : each));
  },
});

export const EDITOR_EXTENSIONS = [
  Kit.configure({
    heading: false,
    horizontalRule: false,
    underline: false,
    trailingNode: false,
    link: {
      openOnClick: false,
      defaultProtocol: 'https',
      isAllowedUri: isLinkTarget,
      // "README.md" is a file here, not a host in Moldova.
      shouldAutoLink: (url) => /^https?:\/\//i.test(url),
      HTMLAttributes: { rel: 'noopener noreferrer', target: '_blank', class: null },
    },
  }),
  AsWritten,
];
