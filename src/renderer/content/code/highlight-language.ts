/** The languages that code is coloured in. */
const LANGUAGES = new Set(
  `typescript javascript json yaml markdown python ruby go rust java kotlin swift c cpp csharp php sql bash css xml ini
  diff dockerfile makefile plaintext scss less graphql protobuf lua scala dart`.split(/\s+/),
);

/** The extensions whose language has another name. */
const BY_EXTENSION = new Map(
  Object.entries({
    typescript: 'ts tsx',
    javascript: 'js jsx mjs cjs',
    json: 'jsonc',
    yaml: 'yml',
    markdown: 'md mdx',
    python: 'py',
    ruby: 'rb',
    rust: 'rs',
    kotlin: 'kt',
    c: 'h',
    cpp: 'cc hpp',
    csharp: 'cs',
    bash: 'sh zsh env',
    scss: 'sass',
    graphql: 'gql',
    protobuf: 'proto',
    scala: 'sc',
    xml: 'vue svelte html htm svg',
    ini: 'toml',
    diff: 'patch',
    plaintext: 'txt log',
  }).flatMap(([language, extensions]) => extensions.split(' ').map((extension) => [extension, language] as const)),
);

export const lastSegment = (path: string) => path.split(/[/\\]/).at(-1) || path;

export const artifactBasename = (path: string): string => lastSegment(path).toLowerCase();

/** The lower-case extension; "" for names such as ".env" and "Makefile". */
export function artifactExtension(path: string): string {
  const name = artifactBasename(path);
  const dot = name.lastIndexOf('.');
  return dot > 0 && dot < name.length - 1 ? name.slice(dot + 1) : '';
}

/** The language of a file by its name. An extension that isn't in the table stands for itself. */
export function highlightLanguageFor(path: string): string {
  const base = artifactBasename(path);
  const extension = artifactExtension(path);
  const known = LANGUAGES.has(extension) ? extension : BY_EXTENSION.get(extension);
  if (known) return known;
  if (base.startsWith('.env')) return 'bash';
  if (base === 'dockerfile' || base === 'makefile') return base;
  return extension || 'plaintext';
}

/** Whether the tag of a code block names a language, by its name or by its usual extension. */
export const isCodeLanguage = (tag: string): boolean => tag === 'text' || LANGUAGES.has(tag) || BY_EXTENSION.has(tag);

const COMMAND = /^(?:\$\s|(?:git|npm|pnpm|yarn|npx|bun|cargo|uv|pip|python|node|cd|ls|cat|curl|docker|kubectl)\b)/;
const GIT_OUTPUT =
  /^(?:On branch |Your branch |nothing to commit|commit [0-9a-f]{7}|[ \t]*\d+[ \t]+files? changed|[0-9a-f]{7,40}[ \t]+\S)/m;

/** The language of a text that has no name, by its look. */
export function guessHighlightLanguage(text: string, hint?: string): string | undefined {
  if (hint) return hint;
  const trimmed = text.trim();
  if (/^(?:\{.*\}|\[.*\])$/s.test(trimmed)) return 'json';
  if (COMMAND.test(trimmed)) return 'bash';
  if (/^(?:diff --git |@@ )/m.test(text)) return 'diff';
  return GIT_OUTPUT.test(text) ? 'bash' : undefined;
}
