import type { AutomationRun, AutomationSnapshot } from '../../../../common/automations';
import { DocGlyph } from '../../../content/files/doc-glyph';
import { Button } from '../../../kit/button';
import { Panel } from '../../../kit/panel';
import { SectionHeader } from '../../../kit/section-header';
import { counted } from '../../../lib/counted';
import { useOpenDoc } from '../../../navigation/open-doc';
import { formatDateTime } from '../../../widgets/automations/automation-labels';
import { TimeAgo } from '../../../widgets/automations/time-ago';
import { RunOutput } from '../run/run-output';

/** The doc that the automation keeps up to date across its runs. */
export function TrackingDocCard({ doc }: { doc: NonNullable<AutomationSnapshot['trackingDoc']> }) {
  const openDoc = useOpenDoc();
  return (
    <section>
      <SectionHeader title="Tracking doc" />
      <button
        type="button"
        onClick={() => openDoc(doc.id)}
        className="flex h-14 w-full items-center gap-3 rounded-lg border border-line bg-surface pr-4 pl-2.5 text-left transition-colors duration-(--time-hover) hover:bg-control/50"
      >
        <DocGlyph size={36} />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium text-ink">{doc.title}</span>
          <span className="block text-sm text-muted">
            <TimeAgo prefix="Updated " time={doc.updatedAt} />
            {doc.version > 1 && ` · version ${doc.version}`}
          </span>
        </span>
        <span className="text-ui font-medium text-secondary">Open</span>
      </button>
    </section>
  );
}

export function LatestResult({ runs, onOpenRun }: { runs: AutomationRun[]; onOpenRun: (runId: string) => void }) {
  const result = runs.find(({ status, outputText }) => status === 'completed' && outputText?.trim());
  const drafting = runs.filter(({ openDrafts }) => openDrafts > 0);
  if (!result && drafting.length === 0) return null;
  const waiting = drafting.reduce((sum, { openDrafts }) => sum + openDrafts, 0);
  const actions = (
    <>
      {drafting[0] && (
        <Button size="sm" variant="ghost" className="text-warning-text" onClick={() => onOpenRun(drafting[0]!.id)}>
          {counted(waiting, 'draft')} to review
        </Button>
      )}
      {result && (
        <Button size="sm" variant="ghost" onClick={() => onOpenRun(result.id)}>
          {formatDateTime(result.finishedAt ?? result.createdAt)} · View run
        </Button>
      )}
    </>
  );
  return (
    <section>
      <SectionHeader title="Latest result" actions={actions} />
      {result && (
        <Panel className="p-4">
          <RunOutput text={result.outputText!.trim()} />
        </Panel>
      )}
    </section>
  );
}
