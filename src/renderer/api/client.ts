import type { z } from 'zod';
import { type AnswerOf, type Endpoints, type ParamsOf, splitRoute } from '../../common/api/endpoint';
import { type ApiRequest, apiJson, query } from './request';

/** As long as the host waits. The server only reads its own records then. */
export const RECORDS_MS = 15_000;

/** The part as its schema takes it. It may be left out where the schema takes an empty record. */
type Input<E, Part extends 'query' | 'body'> =
  E extends Record<Part, infer Schema extends z.ZodType>
    ? Record<never, never> extends z.input<Schema>
      ? Partial<Record<Part, z.input<Schema>>>
      : Record<Part, z.input<Schema>>
    : Partial<Record<Part, never>>;

type Params<Route> = keyof ParamsOf<Route> extends never ? { params?: never } : { params: ParamsOf<Route> };

/** The table says it, and the caller repeats it: the table itself isn't there when the app runs. */
type Waiting<E> = E extends { waits: true } ? { waits: true } : { waits?: never };

interface CommonOptions extends Omit<ApiRequest, 'method' | 'body'> {
  /** Sends an empty text of the query too, which is else left out. */
  sendEmpty?: boolean;
}

type Options<Route, E> = Params<Route> & Waiting<E> & Input<E, 'query'> & Input<E, 'body'> & CommonOptions;

interface UntypedOptions extends CommonOptions {
  body?: unknown;
  waits?: true;
  params?: Record<string, string>;
  query?: Parameters<typeof query>[0];
}

/** For requests that say the server's sentence and raise no plan-limit notice. */
export const quiet = (fallback: string) => ({ failure: 'quiet', fallback }) as const;

/** Makes the requests of a table. Only the table's type is needed, so its schemas stay out of the pages. */
export function client<Table extends Endpoints>() {
  return <Route extends keyof Table & string>(
    route: Route,
    options: Options<Route, Table[Route]>,
  ): Promise<AnswerOf<Table[Route]>> => {
    const { params = {}, query: values, sendEmpty, waits, ...request } = options as UntypedOptions;
    const { method, path } = splitRoute(route);
    const filled = path.replace(/:(\w+)/g, (_, name: string) => encodeURIComponent(params[name]!));
    return apiJson(filled + (values ? query(values, sendEmpty) : ''), {
      ...(method === 'GET' ? !waits && { timeoutMs: RECORDS_MS } : { method }),
      ...request,
    });
  };
}
