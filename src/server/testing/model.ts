import { configFromEnv, type ModelProvider, type ServerConfig } from '../core/config';

export const MODEL_KEY = 'model-key-0123456789';

/** For `startTestServer`: the server's own model is the stand-in at this address. It plays its second script. */
export const modelsAt = (url: string, ...providers: ModelProvider[]): Pick<ServerConfig, 'models'> => ({
  models: configFromEnv({
    NUVRA_ANTHROPIC_API: url,
    NUVRA_OPENAI_API: url,
    ...Object.fromEntries(providers.map((provider) => [`ASK_NUVRA_${provider.toUpperCase()}_API_KEY`, MODEL_KEY])),
  }).models,
});
