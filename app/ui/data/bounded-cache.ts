import { keepNewest } from '../../../common/keep-newest.ts';

/** Remembers the results for the last `size` texts; the oldest goes first. */
export function boundedCache<Result>(size: number, compute: (text: string) => Result): (text: string) => Result {
  const results = new Map<string, Result>();
  return (text) => {
    const result = results.get(text) ?? compute(text);
    results.set(text, result);
    keepNewest(results, size);
    return result;
  };
}
