/*
 * Shows a backend's mark and name in a pill, followed by the model if one was really picked. Long
 * text is cut off, so the tooltip repeats it in full.
 */
import { cn } from '../../lib/cn';
import { ModelProviderLogo } from '../logos/model-provider-logo';
import { cloudBackendLogo, cloudBackendName } from './agent-backends';

/** A chosen backend and model in one small line. */
export function AgentBadge({ backend, modelId, className }: { backend: string; modelId?: string; className?: string }) {
  const name = cloudBackendName(backend);
  // Both a missing model and 'auto' leave the name alone; 'gpt-5' adds " · gpt-5".
  const model = modelId && modelId !== 'auto' ? ` · ${modelId}` : '';
  return (
    <span
      title={name + model}
      className={cn(
        'inline-flex h-5 max-w-full min-w-0 items-center gap-1 rounded-full border border-line bg-surface px-2 text-2xs font-medium whitespace-nowrap text-secondary',
        className,
      )}
    >
      <ModelProviderLogo provider={cloudBackendLogo(backend)} size={11} />
      <span className="truncate">
        {name}
        {model && <span className="font-normal text-muted">{model}</span>}
      </span>
    </span>
  );
}
