import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rename, rm } from 'node:fs/promises';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { Ajv, type ValidateFunction } from 'ajv';
import { NO_REGISTRY } from '../agent-tools';
import { type GithubRequest, Reply } from './router';

const VERSION = '23.0.2';
const FILE = 'package/generated/api.github.com.json';

// biome-ignore lint/suspicious/noExplicitAny: the description is walked as it is
type Json = any;

/** The one file of a package of 400 MB, fetched once for each computer. Null when no registry answers. */
async function descriptionFile(): Promise<string | null> {
  // Tests give themselves another HOME.
  const { homedir: home } = userInfo();
  const cache = join(home, '.cache', 'nuvra-github-description');
  const path = join(cache, `${VERSION}.json`);
  if (existsSync(path)) return path;
  await mkdir(cache, { recursive: true });
  const cwd = await mkdtemp(join(cache, 'pack-'));
  const run = (program: string, ...args: string[]) =>
    promisify(execFile)(program, args, { cwd, env: { ...process.env, HOME: home } });
  try {
    const { stdout } = await run('npm', 'pack', '--loglevel=error', `@octokit/openapi@${VERSION}`);
    await run('tar', 'xzf', stdout.trim(), FILE);
    await rename(join(cwd, FILE), path);
    return path;
  } catch (error) {
    if (NO_REGISTRY.test(String(error))) return null;
    throw error;
  } finally {
    await rm(cwd, { recursive: true, force: true });
  }
}

const isRecord = (value: unknown) => typeof value === 'object' && value !== null && !Array.isArray(value);

/** The example with our values in it; an `undefined` of ours takes a field out. */
function buildOn(example: Json, ours: Json): Json {
  if (Array.isArray(example) && Array.isArray(ours)) return ours.map((item) => buildOn(example[0], item));
  if (!isRecord(example) || !isRecord(ours)) return ours;
  const own = Object.entries(ours).map(([key, value]) => [key, buildOn(example[key], value)]);
  return { ...example, ...Object.fromEntries(own) };
}

const COMPONENTS = 'components';

/**
 * The description says `nullable` beside lists of values, where ajv wants the null too, and where it wants a type. Parts
 * that many schemas share are named so that ajv compiles them once.
 */
function suitAjv(node: Json): void {
  if (typeof node !== 'object' || node === null) return;
  if (node.nullable === true && node.enum?.includes(null) === false) node.enum.push(null);
  if (node.nullable === true && !node.type) delete node.nullable;
  if (typeof node.$ref === 'string') node.$ref = COMPONENTS + node.$ref;
  for (const child of Object.values(node)) suitAjv(child);
}

export type GithubDescription = NonNullable<Awaited<ReturnType<typeof loadGithubDescription>>>;

/** GitHub's own description of its API. Null without a registry: report the test as skipped then. */
export async function loadGithubDescription() {
  const file = await descriptionFile();
  if (!file) return null;
  const api: Json = JSON.parse(await readFile(file, 'utf8'));
  suitAjv(api);
  const resolve = (node: Json): Json =>
    node?.$ref
      ? node.$ref
          .split('/')
          .slice(1)
          .reduce((parent: Json, key: string) => parent[key], api)
      : node;

  const ajv = new Ajv({ strict: false, validateFormats: false });
  ajv.addSchema({ $id: COMPONENTS, components: api.components });
  const validators = new Map<Json, ValidateFunction>();
  function faultOf(schema: Json, value: unknown): string | null {
    if (!validators.has(schema)) validators.set(schema, ajv.compile(schema));
    const validate = validators.get(schema)!;
    return validate(value) ? null : ajv.errorsText(validate.errors);
  }

  // A ref is the one parameter with slashes in it. Fixed segments go before parameters.
  const paths = Object.keys(api.paths)
    .sort((a, b) => a.split('{').length - b.split('{').length)
    .map((path) => ({
      path,
      pattern: new RegExp(`^${path.replace(/(?<=\/git\/ref\/)\{ref\}$/, '.+').replace(/\{[^}]+\}/g, '[^/]+')}$`),
    }));
  function operationOf({ method, path }: Pick<GithubRequest, 'method' | 'path'>): Json {
    const verb = method.toLowerCase();
    const found = paths.find((each) => each.pattern.test(path) && api.paths[each.path][verb]);
    return found && api.paths[found.path][verb];
  }
  const contentOf = (node: Json): Json => resolve(node)?.content?.['application/json'];
  const firstExample = (content: Json): Json => resolve(Object.values(content.examples ?? {})[0])?.value;

  function requestFaults(operation: Json, { query, body }: GithubRequest): (string | null)[] {
    const parameters: Json[] = (operation.parameters ?? []).map(resolve);
    const inQuery = Object.entries(query).map(([name, text]) => {
      const schema = parameters.find((each) => each.in === 'query' && each.name === name)?.schema;
      return schema ? faultOf(schema, schema.type === 'integer' ? Number(text) : text) : `no parameter ${name}`;
    });
    if (body === undefined) return inQuery;
    const { schema } = contentOf(operation.requestBody);
    // The schemas allow any field, and GitHub would pass over a misspelt one.
    const unknown = Object.keys(body).filter((name) => !resolve(schema).properties?.[name]);
    return [...inQuery, faultOf(schema, body), ...unknown.map((name) => `no field ${name}`)];
  }

  return {
    /** The description's own answer to a request, as it stands there. */
    exampleFor: (request: Pick<GithubRequest, 'method' | 'path'>): Json =>
      firstExample(contentOf(Object.values(operationOf(request).responses)[0])),

    /** Builds each success on its example, and adds to `violations` what isn't valid. */
    holdTo: (violations: string[]) => (request: GithubRequest, reply: Reply) => {
      // The site isn't part of the API.
      if (/^\/(login\/|apps\/[^/]+\/installations\/new)/.test(request.path)) return reply;
      const note = (faults: (string | null)[]) =>
        violations.push(...faults.flatMap((fault) => (fault ? `${request.method} ${request.path}: ${fault}` : [])));
      const operation = operationOf(request);
      note(operation ? requestFaults(operation, request) : ['no such request']);
      if (!operation || reply.status >= 300) return reply;
      const content = contentOf(operation.responses[reply.status]);
      if (!content) {
        note(reply.status === 204 ? [] : [`no answer with ${reply.status}`]);
        return reply;
      }
      const body = JSON.parse(JSON.stringify(buildOn(firstExample(content), reply.body)));
      note([faultOf(content.schema, body)]);
      return new Reply(reply.status, body, reply.headers);
    },
  };
}
