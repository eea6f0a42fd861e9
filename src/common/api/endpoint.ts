import type { z } from 'zod';

/** Carries the type of an answer and nothing else. */
export interface Answer<T> {
  readonly type?: T;
}

export const answer = <T>(): Answer<T> => ({});

/**
 * What is left of a request after whoever stores it has taken each field out: `rest satisfies NothingLeft` doesn't compile
 * while a new field goes nowhere.
 */
export type NothingLeft = Record<string, never>;

export interface Endpoint {
  /** Every value arrives as text, so numbers need `z.coerce`. */
  query?: z.ZodType;
  body?: z.ZodType;
  /** Without it the endpoint answers 204. */
  answer?: Answer<unknown>;
  /** The status of a success with an answer, where it isn't 200. */
  status?: number;
  /** Answers without a sign-in. */
  open?: true;
  /** A GET that asks a machine, a model or another service, or carries a file: it may take its time. */
  waits?: true;
  /** In bytes, where it is less than the API's own limit. */
  bodyLimit?: number;
}

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/** A feature's requests by method and path below the API's base, such as "PATCH /issues/:id". */
export type Endpoints = { [route: `${Method} /${string}`]: Endpoint };

type ParamNames<Route> = Route extends `${string}/:${infer Rest}`
  ? Rest extends `${infer Name}/${infer Tail}`
    ? Name | ParamNames<`/${Tail}`>
    : Rest
  : never;

export type ParamsOf<Route> = Record<ParamNames<Route>, string>;

export type AnswerOf<E> = E extends { answer: Answer<infer T> } ? T : undefined;

export function splitRoute(route: string): { method: Method; path: string } {
  const [method, path] = route.split(' ');
  return { method: method as Method, path: path! };
}
