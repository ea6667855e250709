import type { ErrorData } from '../../../common/errors.ts';
import { tryParseJson } from '../../../common/json.ts';
import { knownRefusal } from './known-refusals.ts';
import { readProviderError } from './provider-error.ts';

/** What the body of a failed answer is known to mean, for calls that speak no wire of turns. Its words are never shown. */
export function refusalIn(body: string, now: number): ErrorData | undefined {
  const said = readProviderError(tryParseJson(body));
  return said && knownRefusal(said, { now });
}
