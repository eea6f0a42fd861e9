import { memo } from 'react';
import { Markdown } from '../../../content/markdown/markdown';
import { DOCUMENT_BUDGET } from '../../../content/markdown/markdown-budget';
import { preserveLineBreaks } from '../../../room/spaces/post-text';

/** A description or a writeup. */
export const IssueText = memo(function IssueText({ text, byAgent }: { text: string; byAgent?: boolean }) {
  return (
    <Markdown
      content={byAgent ? text : preserveLineBreaks(text)}
      byAgent={byAgent}
      budget={DOCUMENT_BUDGET}
      className="text-base leading-[21px] text-secondary"
    />
  );
});
