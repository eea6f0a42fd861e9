import { memo } from 'react';
import { Markdown } from '../../../content/markdown/markdown';

/** Drawn again only for another text, not for every snapshot. */
export const RunOutput = memo(function RunOutput({ text }: { text: string }) {
  return <Markdown byAgent content={text} gradual />;
});
