import type { JsonObject } from '../../../common/json.ts';
import { ModelCallError } from '../../../common/models/model-call-error.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { LocalServerKind } from '../../models/http/context-size-error.ts';
import { errorFromResponse } from '../../models/http/error-from-response.ts';
import { postModelJson, unreachableError } from '../../models/http/post-model-json.ts';
import type { ModelFetch } from '../../net/outgoing/stream-fetch.ts';
import type { DispensableFields } from './dispensable-fields.ts';

const listingLimitMs = 12 * secondMs;

/** One account's server, with the key that it takes. */
export interface ApiConnection {
  accountId: string;
  baseUrl: string;
  /** A server of the person's own: what it says of a failure is shown. */
  isOwn: boolean;
  key?: string;
  headers: Record<string, string>;
  fetch: ModelFetch;
  clock: Clock;
  dispensable: DispensableFields;
}

/** Who answers: what it sends with an answer goes back to nobody else. */
export function answererOf({ baseUrl }: ApiConnection, model: string): string {
  return `${new URL(baseUrl).host} ${model}`;
}

/** Asks for a streamed answer. Only the signal ends the waiting. */
export function postForStream(
  { accountId, baseUrl, isOwn, headers, fetch, clock, dispensable }: ApiConnection,
  path: string,
  body: JsonObject,
  signal: AbortSignal,
  kind?: LocalServerKind,
): Promise<Response> {
  const post = { url: baseUrl + path, headers: { ...headers, Accept: 'text/event-stream' }, signal, kind, isOwn };
  return dispensable.send(accountId, body, (fields) =>
    postModelJson(fetch, { ...post, body: fields, now: () => clock.now() }),
  );
}

export async function getFromProvider(connection: ApiConnection, path: string): Promise<Response> {
  const { isOwn, clock } = connection;
  const url = connection.baseUrl + path;
  const headers = { ...connection.headers, Accept: 'application/json' };
  const signal = AbortSignal.timeout(listingLimitMs);
  const response = await connection.fetch(url, { headers, redirect: 'error', signal }).catch((cause) => {
    throw unreachableError(url, 'Could not reach the provider. Check the connection and try again.', cause);
  });
  if (!response.ok) throw new ModelCallError(await errorFromResponse(response, { isOwn, now: clock.now() }));
  return response;
}
