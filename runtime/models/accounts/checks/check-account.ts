import { defaultBaseUrl } from '../../../../common/models/provider-catalog.ts';
import { isMediaProvider } from '../../../../common/models/providers.ts';
import { serverBaseUrl } from '../../../../common/models/server-base-url.ts';
import type { Account, AccountState } from '../../../../common/records/account.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import type { AccountCheck } from '../../../engines/contract/engine.ts';
import { modelFetch } from '../../../net/outgoing/model-fetch.ts';
import type { Outside } from '../../../outside/outside.ts';
import { accountHeaders } from '../../http/account-headers.ts';
import { engineOf } from '../account-engine.ts';
import type { AccountsService } from '../accounts-service.ts';
import { envKey } from '../keys/env-key.ts';
import { sameConnection } from '../keys/same-connection.ts';
import { sealedKey } from '../keys/watch-key.ts';
import { sameEmail } from '../sign-ins/homes/login-files.ts';

const probeLimitMs = 10 * secondMs;

type CheckOptions = { background: boolean; details: boolean };

export async function checkAccount(
  accounts: AccountsService,
  id: string,
  options: CheckOptions,
): Promise<Account | undefined> {
  const { services } = accounts;
  const asked = accounts.require(id);
  const afterAnswer = whileConnected(accounts, asked);
  const { provider, auth, enabled } = asked;
  if (enabled && auth === 'env' && !envKey(asked, services.outside.env)) return checked(accounts, asked, 'needs_login');

  if (enabled && auth === 'api_key' && isMediaProvider(provider) && asked.secretId) {
    const state = await mediaKeyState(asked, () => accounts.apiKey(asked), services.outside);
    return afterAnswer((account) => checked(accounts, account, state));
  }
  const engine = engineOf(services, provider);
  if (!engine) {
    return enabled && (auth === 'env' || provider === 'decision-api') ? checked(accounts, asked, 'ok') : asked;
  }
  await services.sync.renewals.ahead(asked);
  const answer = await engine.checkAccount(asked, options);
  accounts.signOuts.retaking.delete(id);
  return afterAnswer((account) => takeAnswer(accounts, account, answer, options.background));
}

/** An answer about a server or key that the account no longer has says nothing about it. */
function whileConnected(accounts: AccountsService, asked: Account) {
  const key = sealedKey(accounts.services, asked.id);
  return (take: (account: Account) => Account): Account | undefined => {
    if (accounts.disposed) return asked;
    const account = accounts.get(asked.id);
    const isSame = account && sameConnection(account, asked) && sealedKey(accounts.services, asked.id) === key;
    return isSame ? take(account) : account;
  };
}

function checked(accounts: AccountsService, account: Account, state: AccountState): Account {
  const checkedAt = accounts.services.clock.now();
  return accounts.save({ ...account, state: account.enabled ? state : 'disabled', checkedAt });
}

function takeAnswer(accounts: AccountsService, before: Account, answer: AccountCheck, background: boolean): Account {
  const { signIns, signOuts } = accounts;
  if (answer.state === 'needs_login' && signOuts.retake(before)) return before;
  signIns.installer.follow(before, answer);
  const next = accounts.readings.next(before, answer, background);
  if (!next) return before;

  const saved = accounts.save(next.auth === 'cli' ? { ...next, who: ownerOf(accounts, before, next) } : next);
  if (answer.state === 'ok') signIns.homes.clearSignedOut(saved);
  return saved;
}

/** One that the files don't name is the former one only as long as the address stays. */
function ownerOf({ signIns }: AccountsService, before: Account, next: Account): string | undefined {
  const held = signIns.homes.held(next);
  if (held.who && (!held.email || sameEmail(held.email, next.email))) return held.who;
  return sameEmail(before.email, next.email) ? before.who : undefined;
}

type KeyState = 'ok' | 'needs_login' | 'unreachable';

/** Whether ElevenLabs or fal.ai takes the key. A probe that decides nothing changes nothing for a refused key. */
async function mediaKeyState(
  account: Account,
  readKey: () => Promise<string | undefined>,
  outside: Outside,
): Promise<KeyState> {
  const answer = await probe(account, readKey, outside).catch(() => undefined);
  const isUndecided = !answer || answer === 'unreachable';
  return isUndecided && account.state === 'needs_login' ? 'needs_login' : (answer ?? 'ok');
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
  const asked = modelFetch(outside)(url, {
    headers: { accept: 'application/json', ...headers },
    redirect: 'error',
    signal: AbortSignal.timeout(probeLimitMs),
  });
  const answer = await asked.catch(() => undefined);
  if (!answer) return 'unreachable';
  const { status, ok, body } = answer;
  await body?.cancel();
  if (status === 401) return 'needs_login';
  return ok || status === 403 ? 'ok' : undefined;
}
