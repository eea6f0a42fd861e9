import { AgentMark } from '../../kit/brand/agent-mark';

const ADDRESSED = /^((?:>.*\n)+\n*)?(?:\/ask|@(?:ardix|vorn|nuvra))(?![\w-])[:,\s]*/i;

/** A person's text; what calls Ardix at its start, or after the quote there, is drawn as his chip. */
export function ArdixMention({ text }: { text: string }) {
  const call = ADDRESSED.exec(text);
  if (!call) return text;
  return (
    <>
      {call[1]}
      <span className="mr-1.5 inline-flex h-5 items-center gap-1 rounded-full bg-control pr-2 pl-0.5 align-top text-sm font-medium text-ink">
        <AgentMark size={16} />
        Ardix
      </span>
      {text.slice(call[0].length)}
    </>
  );
}
