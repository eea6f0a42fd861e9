import type { FastifyRequest } from 'fastify';
import type { z } from 'zod';
import { type Answer, type Endpoint, type Endpoints, type ParamsOf, splitRoute } from '../../common/api/endpoint';
import { isRequestId, REQUEST_ID } from '../../common/request-id';
import type { App, Person } from './app';
import { TaggedJson } from './tagged-json';
import { untilClosed } from './until-closed';

type Parsed<E, Part extends 'query' | 'body'> =
  E extends Record<Part, infer Schema extends z.ZodType> ? z.output<Schema> : undefined;

/** A request whose query and body have passed the endpoint's schemas. */
interface Call<Route, E> {
  person: E extends { open: true } ? undefined : Person;
  params: ParamsOf<Route>;
  query: Parsed<E, 'query'>;
  body: Parsed<E, 'body'>;
  headers: FastifyRequest['headers'];
  ip: string;
  /** For work that waits: the signal aborts when the caller has left. */
  untilClosed(): AbortSignal;
}

type Result<E> = E extends { answer: Answer<infer T> } ? T | TaggedJson<T> | Promise<T | TaggedJson<T>> : unknown;

export type Handlers<Table> = { [Route in keyof Table]: (call: Call<Route, Table[Route]>) => Result<Table[Route]> };

/** Answers every request of a table. A missing handler or a wrong answer doesn't compile. */
export function serve<Table extends Endpoints>(api: App, table: Table, handlers: NoInfer<Handlers<Table>>): void {
  for (const [route, { query, body, answer, status = 200, open, bodyLimit }] of Object.entries<Endpoint>(
    table as Endpoints,
  )) {
    const { method, path } = splitRoute(route);
    const handle = handlers[route as keyof Table] as (request: unknown) => unknown;
    api.route({
      method,
      url: path,
      config: { open },
      bodyLimit,
      schema: { ...(query && { querystring: query }), ...(body && { body }) },
      handler: async (request, reply) => {
        const { person, params, query, body, headers, ip } = request;
        const carryOut = async () =>
          handle({ person, params, query, body, headers, ip, untilClosed: () => untilClosed(reply) });
        const id = headers[REQUEST_ID];
        if (method !== 'GET' && person && isRequestId(id)) {
          const json = await api.once(`${person.id} ${method} ${request.url} ${id}`, async () => {
            const result = await carryOut();
            return result instanceof TaggedJson ? result.body() : answer && JSON.stringify(result);
          });
          reply.status(answer ? status : 204);
          return answer ? reply.type('application/json; charset=utf-8').send(json) : reply.send();
        }
        const result = await carryOut();
        if (result instanceof TaggedJson) return result.send(reply);
        return answer ? reply.status(status).send(result) : reply.status(204).send();
      },
    });
  }
}
