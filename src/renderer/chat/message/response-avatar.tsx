import { PloveLogo } from '../../kit/brand/logo';
import { type ModelProvider, ModelProviderLogo, resolveModelProvider } from '../../widgets/logos/model-provider-logo';

interface Props {
  modelId?: string;
  provider?: ModelProvider;
}

/** Whose model answered. */
export function ResponseAvatar({ modelId, provider }: Props) {
  const known = provider && provider !== 'unknown' ? provider : modelId ? resolveModelProvider(modelId) : 'unknown';
  return (
    <span className="flex size-8 items-center justify-center rounded-lg border border-line bg-surface sm:size-9">
      {known === 'unknown' ? <PloveLogo size={18} /> : <ModelProviderLogo provider={known} size={18} />}
    </span>
  );
}
