import { OstrelError } from '../../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { HttpFailure, httpJson, UnreadableAnswer } from '../../../net/outgoing/http-json.ts';
import { parseSafeUrl, type UrlReach } from '../../../net/outgoing/safe-url.ts';
import type { ModelFetch } from '../../../net/outgoing/stream-fetch.ts';
import { signInServer } from '../grants/token-request.ts';

/** How a sign-in reaches the servers that the app names. */
export interface Reader {
  fetch: ModelFetch;
  reach: UrlReach;
}

/** The first of the addresses that holds a JSON object. Nothing when none does, though their server works. */
export async function readDocument(
  { fetch, reach }: Reader,
  addresses: readonly string[],
): Promise<JsonObject | undefined> {
  const allows = (url: URL) => parseSafeUrl(url.href, reach) !== undefined;
  let failure: HttpFailure | undefined;
  for (const address of addresses) {
    try {
      const document = await httpJson(address, { fetch, allows }, signInServer);
      if (isPlainObject(document)) return document;
    } catch (error) {
      if (error instanceof HttpFailure) failure ??= error.status >= 500 ? error : undefined;
      else if (!(error instanceof UnreadableAnswer)) throw error;
    }
  }
  if (!failure) return undefined;
  throw new OstrelError('unavailable', `${signInServer} is not available right now (HTTP ${failure.status}).`);
}

/** A list of a server's own words. Nothing when there is none. */
export function shortStrings(value: unknown): string[] | undefined {
  if (!Array.isArray(value)) return undefined;
  return value.filter((text): text is string => typeof text === 'string' && text.length <= 200).slice(0, 100);
}
