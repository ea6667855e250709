import { defaultBaseUrl } from '../../../../common/models/provider-catalog.ts';
import { serverBaseUrl } from '../../../../common/models/server-base-url.ts';
import type { Account } from '../../../../common/records/account.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { modelFetch } from '../../../net/outgoing/model-fetch.ts';
import type { Outside } from '../../../outside/outside.ts';
import { accountHeaders } from '../../http/account-headers.ts';

type KeyState = 'ok' | 'needs_login';

const probeLimitMs = 10 * secondMs;

/** Whether ElevenLabs or fal.ai takes the key. A probe that decides nothing changes nothing for a refused key. */
export async function mediaKeyState(
  account: Account,
  readKey: () => Promise<string | undefined>,
  outside: Outside,
): Promise<KeyState> {
  const answer = await probe(account, readKey, outside).catch(() => undefined);
  return answer ?? (account.state === 'needs_login' ? 'needs_login' : 'ok');
}

async function probe(
  account: Account,
  readKey: () => Promise<string | undefined>,
  outside: Outside,
): Promise<KeyState | undefined> {
  const key = await readKey();
  if (!key) return 'needs_login';
  const base = serverBaseUrl(account);
  if (account.provider === 'elevenlabs') return stateAt(outside, `${base}/user`, accountHeaders(key, 'xi-api-key'));
  // A key that was given for another server is not shown to fal.ai.
  if (base !== defaultBaseUrl('fal')) return undefined;
  const model = encodeURIComponent('fal-ai/z-image/turbo');
  return stateAt(
    outside,
    `${outside.addresses.falApi}/models/pricing?endpoint_id=${model}`,
    accountHeaders(key, 'Key'),
  );
}

/** 403 is a good key without the right to this one request. */
async function stateAt(outside: Outside, url: string, headers: Record<string, string>): Promise<KeyState | undefined> {
  const { status, ok, body } = await modelFetch(outside)(url, {
    headers: { accept: 'application/json', ...headers },
    redirect: 'error',
    signal: AbortSignal.timeout(probeLimitMs),
  });
  await body?.cancel();
  if (status === 401) return 'needs_login';
  return ok || status === 403 ? 'ok' : undefined;
}
