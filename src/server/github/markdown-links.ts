/** A Markdown link or picture: its "!", its words, and its address with or without angle brackets. */
export const LINK = /(!?)\[([^[\]\n]*)\]\(\s*(?:<([^<>\n]+)>|([^\s()<>]+))(?:\s+"[^"\n]*")?\s*\)/g;

type Link = { whole: string; mark: string; words: string; address: string };

export const replaceLinks = (markdown: string, replace: (link: Link) => string) =>
  markdown.replace(LINK, (whole, mark, words, bracketed, bare) =>
    replace({ whole, mark, words, address: bracketed ?? bare }),
  );

/**
 * A text without the pictures and links that GitHub can't show, since only this server or somebody's computer has them. Who
 * is mentioned here is somebody else there.
 */
export const forGithub = (markdown: string): string =>
  replaceLinks(markdown, ({ whole, mark, words, address }) => {
    if (!/^(?:\/(?!\/)|mention:)/.test(address)) return whole;
    return mark ? '' : words.replace(/^@/, '');
  });
