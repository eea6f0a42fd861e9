/*
 * Shows the body of an opened call, and lets the output decide its form. An output that reads as
 * an edit's diff is drawn as a patch under its path and line counts; other output is highlighted
 * as code below the inputs. Inputs and output share one bordered box, which is left out when
 * neither is shown.
 */
import { type ReactNode, useMemo } from 'react';
import { guessHighlightLanguage } from '../../../content/code/highlight-language';
import { HighlightedCode } from '../../../content/code/highlighted-code';
import { PatchView } from '../../../content/code/patch-view';
import { changedLines } from '../../../content/code/split-patch';
import { Label } from '../../../kit/label';
import { ScrollBox } from '../../../kit/scroll-box';
import { displayText, editPath, hasInputs, isEditDiff, type ToolCallIo } from './tool-call-entry';

/** What an open call shows: the diff of its edit, or what went in and what came out. */
export function CallDetails({ inputs, output }: ToolCallIo) {
  // A diff hides the inputs only if their joined keys are exactly "path": { path } is hidden,
  // while { command } or { path, content } stays visible.
  const isDiff = output !== undefined && isEditDiff(output);
  // A command that printed a diff is still shown; an edit's only input is the path above its diff.
  const showsInputs = hasInputs({ inputs }) && !(isDiff && Object.keys(inputs!).join() === 'path');
  // An empty output gets no section, just like a missing one.
  const showsOutput = Boolean(output) && !isDiff;
  return (
    <div className="mt-1.5 flex flex-col gap-1.5">
      {(showsInputs || showsOutput) && (
        <div className="divide-y divide-line overflow-hidden rounded-md border border-line bg-sunken">
          {showsInputs && (
            <Section label="Input">
              <Inputs inputs={inputs!} />
            </Section>
          )}
          {showsOutput && (
            <Section label="Output">
              <HighlightedCode text={output!} language={guessHighlightLanguage(output!) ?? 'bash'} />
            </Section>
          )}
        </div>
      )}
      {isDiff && <InlineDiff patch={output} path={editPath({ inputs, output })} />}
    </div>
  );
}

/**
 * The height limit is per section, so a long output scrolls on its own and the input stays in
 * place.
 */
function Section({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div>
      <Label className="px-2.5 pt-1.5">{label}</Label>
      <ScrollBox className="max-h-96 px-2.5 pt-0.5 pb-1.5">{children}</ScrollBox>
    </div>
  );
}

function Inputs({ inputs }: { inputs: Record<string, unknown> }) {
  const code = useMemo(() => {
    const { command, input, ...rest } = inputs;
    // Bare text is used only when no other key would be lost: { command: "ls" } shows ls, but {
    // command: "ls", timeout: 5 } is shown whole as JSON. An empty or non-string command falls
    // through to `input`, then to JSON as well.
    const text = Object.keys(rest).length === 0 && [command, input].find((value) => value && typeof value === 'string');
    return text ? { text: text as string, language: 'bash' } : { text: displayText(inputs), language: 'json' };
  }, [inputs]);
  return <HighlightedCode {...code} />;
}

function InlineDiff({ patch, path }: { patch: string; path?: string }) {
  // Counting walks the patch, so it is redone only when the patch changes. A count of zero is not
  // drawn.
  const { added, removed } = useMemo(() => changedLines(patch), [patch]);
  return (
    <>
      <div className="flex items-baseline gap-2 font-mono text-xs tabular-nums">
        {path && <span className="min-w-0 wrap-anywhere text-muted">{path}</span>}
        {added > 0 && <span className="text-success-text">+{added}</span>}
        {removed > 0 && <span className="text-danger-text">−{removed}</span>}
      </div>
      <ScrollBox className="rounded-md border border-line bg-surface py-1">
        <PatchView patch={patch} />
      </ScrollBox>
    </>
  );
}
