const entryFiles = (page: Document) =>
  [...page.querySelectorAll('script[src], link[rel=stylesheet]')].map(
    (element) => element.getAttribute('src') ?? element.getAttribute('href'),
  );

/** Loads the window again when the pages were rebuilt since it opened. Their files are named by their content. */
async function reloadIfRebuilt(): Promise<void> {
  const response = await fetch('/index.html');
  // The folder is empty in the middle of a build.
  if (!response.ok) return;
  const built = new DOMParser().parseFromString(await response.text(), 'text/html');
  const loaded = entryFiles(document);
  if (entryFiles(built).some((file) => !loaded.includes(file))) location.reload();
}

/** For development: Ctrl+R else reloads only the tab's data, and nothing on the sign-in screen. */
export function showNewBuildsOnReload(): void {
  const onKey = ({ key, ctrlKey, metaKey }: KeyboardEvent) => {
    if (key === 'r' && (ctrlKey || metaKey)) void reloadIfRebuilt();
  };
  window.addEventListener('keydown', onKey, true);
}
