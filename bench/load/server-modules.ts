import { createServer } from 'vite';

/** Loads the server's files into this process. Its pages have parts that only the bundler can read. */
export async function openServerModules() {
  const vite = await createServer({
    configFile: false,
    appType: 'custom',
    // Left on, it bundles the pages' packages in the background, on the loop that is measured.
    optimizeDeps: { noDiscovery: true },
    server: { middlewareMode: true, ws: false },
  });
  return {
    load: async <T>(path: string) => (await vite.ssrLoadModule(`/src/server/${path}.ts`)) as T,
    close: () => vite.close(),
  };
}
