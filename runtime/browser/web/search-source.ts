import { mebibyte } from '../../../common/sizes.ts';

export const maxAnswerBytes = mebibyte;
export const maxSnippetChars = 300;

/** Title and snippet may still hold HTML. */
export interface SearchHit {
  title: string;
  url: string;
  snippet: string;
}

export interface SearchSource {
  name: string;
  /** The person set it up, so its answer counts even when it is empty. */
  keyed?: boolean;
  search(query: string, count: number, signal: AbortSignal): Promise<SearchHit[]>;
}

/** The service may have found something all the same. */
export const unreadable = 'its answer could not be read';

/** A failure whose own words may be shown. */
export class SourceFailure extends Error {}

export function sourceError(error: unknown, signal: AbortSignal): string {
  if (error instanceof SourceFailure) return error.message;
  return signal.aborted ? 'timed out' : 'network error';
}
