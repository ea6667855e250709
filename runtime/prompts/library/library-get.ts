import { errorText } from '../../../common/errors.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { timeLimit } from '../../../common/time/time-limit.ts';
import { discardBody } from '../../models/http/read-body.ts';
import { bodyWithin } from '../../net/outgoing/bytes-within.ts';
import { addressVariable } from '../../outside/addresses.ts';
import type { Outside } from '../../outside/outside.ts';

/** Ends in one "/". Nothing until the maker's address is set. */
export function libraryBaseUrl({ addresses }: Outside): string | undefined {
  const url = withoutEnd(addresses.libraryUrl?.trim() ?? '', /\//);
  return url ? `${url}/` : undefined;
}

export function requireLibraryBaseUrl(outside: Outside): string {
  const base = libraryBaseUrl(outside);
  if (!base) throw new Error('the public library has no address in this version');
  return base;
}

export function catalogUrl(outside: Outside): string {
  const isReplaced = outside.env[addressVariable('libraryUrl')]?.trim();
  return (!isReplaced && outside.addresses.libraryCatalog) || `${requireLibraryBaseUrl(outside)}catalog.json.gz`;
}

export async function libraryGet(url: string, maxBytes: number, timeoutMs = 20 * secondMs): Promise<Buffer> {
  const noAnswer = (error: unknown): never => {
    throw new Error(`GitHub did not answer: ${errorText(error)}`);
  };
  const response = await fetch(url, { signal: timeLimit(timeoutMs) }).catch(noAnswer);
  if (!response.ok) {
    await discardBody(response);
    throw new Error(`GitHub answered ${response.status}`);
  }
  const bytes = await bodyWithin(response, maxBytes).catch(noAnswer);
  if (!bytes) throw new Error('the answer is too large');
  return bytes;
}
