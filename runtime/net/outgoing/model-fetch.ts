import { isLoopbackUrl } from '../../../common/models/server-base-url.ts';
import { type ModelFetch, streamFetch } from './stream-fetch.ts';

/** The client for calls to an account's server. Under `OSTREL_TEST_DATA` only this machine can be reached. */
export function modelFetch({ env }: { env: NodeJS.ProcessEnv }): ModelFetch {
  if (!env.OSTREL_TEST_DATA) return streamFetch;
  return async (url, init) => {
    if (!isLoopbackUrl(url))
      throw Object.assign(new Error('A test reaches no other machine.'), { code: 'ENETUNREACH' });
    return streamFetch(url, init);
  };
}
