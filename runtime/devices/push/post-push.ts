import { secondMs } from '../../../common/time/durations.ts';
import { fromBase64Url } from '../../../machine/encodings.ts';
import { publicFetchOnce } from '../../net/outgoing/public-fetch.ts';
import { type ModelFetch, streamFetch } from '../../net/outgoing/stream-fetch.ts';
import { nowhere } from '../../outside/addresses.ts';
import type { Outside } from '../../outside/outside.ts';
import { encryptPush } from './encrypt-push.ts';
import type { PushSubscription } from './subscription.ts';

const daySeconds = 86_400;
const timeoutMs = 30 * secondMs;

export interface PushOptions {
  urgent?: boolean;
  /** How many seconds the push service keeps it for a browser that is away. */
  ttl?: number;
}

/** An endpoint is what a browser said, so it leads to public servers only. Under test one server stands in for all. */
export function pushFetch({ env, addresses }: Outside): ModelFetch {
  if (!env.OSTREL_TEST_DATA) return publicFetchOnce;
  const standIn = addresses.pushServices ?? nowhere;
  return (url, init) => streamFetch(new URL(new URL(url).pathname, standIn).href, init);
}

/** Gives the status. What else the push service answers is not read. */
export async function postPush(
  fetch: ModelFetch,
  { endpoint, keys }: PushSubscription,
  payload: Uint8Array,
  { authorization, urgent = false, ttl = daySeconds }: PushOptions & { authorization: string },
): Promise<number> {
  const response = await fetch(endpoint, {
    method: 'POST',
    headers: {
      'Content-Encoding': 'aes128gcm',
      'Content-Type': 'application/octet-stream',
      TTL: String(ttl),
      Urgency: urgent ? 'high' : 'normal',
      Authorization: authorization,
    },
    body: encryptPush(payload, { p256dh: fromBase64Url(keys.p256dh), auth: fromBase64Url(keys.auth) }),
    redirect: 'manual',
    signal: AbortSignal.timeout(timeoutMs),
  });
  await response.body?.cancel();
  return response.status;
}
