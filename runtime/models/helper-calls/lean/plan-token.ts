import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { OstrelError } from '../../../../common/errors.ts';
import { asObject, asText, trimmed, tryParseJson } from '../../../../common/json.ts';
import type { Account } from '../../../../common/records/account.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { readFile } from '../../../../machine/files/open-file.ts';
import type { Services } from '../../../services.ts';
import { engineOf } from '../../accounts/account-engine.ts';

const refreshLimitMs = 20 * secondMs;
const signInAgainText = 'The ChatGPT login for calls needs a fresh sign-in in Codex.';

interface PlanToken {
  token: string;
  /** ChatGPT's own id of the account. */
  accountId: string;
}

export interface CodexAuth {
  token: string;
  accountId?: string;
  authMode?: string;
}

async function readCodexAuth(home: string): Promise<CodexAuth | undefined> {
  const file = join(home, 'auth.json');
  const read = async () => ((await stat(file)).size > mebibyte ? '' : readFile(file, 'utf8'));
  const login = asObject(tryParseJson(await read().catch(() => '')));
  const tokens = asObject(login.tokens);
  const token = asText(tokens.access_token);
  return /^\S+$/.test(token)
    ? { token, accountId: trimmed(tokens.account_id) || undefined, authMode: asText(login.auth_mode) || undefined }
    : undefined;
}

/** What the Codex login of a ChatGPT plan holds. */
export function planTokenOf({ outside }: Services, { home }: Account): Promise<CodexAuth | undefined> {
  return readCodexAuth(home ?? (outside.env.CODEX_HOME || join(outside.home, '.codex')));
}

/** The same for a model call, which needs the account's id too. */
export async function readPlanToken(services: Services, account: Account): Promise<PlanToken> {
  const { token, accountId } = (await planTokenOf(services, account)) ?? {};
  if (token && accountId) return { token, accountId };
  throw new OstrelError('unavailable', signInAgainText);
}

/** The same for a voice call, which never borrows the PC's default login. */
export async function callPlanToken({ provider, home }: Account): Promise<PlanToken> {
  if (provider !== 'codex' || !home)
    throw new OstrelError('unavailable', 'Only a ChatGPT account can carry a call on its plan.');
  const { token, accountId, authMode = 'chatgpt' } = (await readCodexAuth(home)) ?? {};
  if (token && accountId && authMode === 'chatgpt') return { token, accountId };
  throw new OstrelError('unavailable', signInAgainText, { details: { act: true } });
}

/** Has Codex renew the login's token, here or on the PC that does it for all, and says whether it did. */
export function refreshPlanLogin(services: Services, account: Account): Promise<boolean> {
  return services.sync.renewals.once(account, () => renewHere(services, account));
}

async function renewHere(services: Services, account: Account): Promise<boolean> {
  const channel = await engineOf(services, account.provider)
    ?.realtime?.(account)
    .catch(() => undefined);
  if (!channel) return false;
  const release = channel.hold();
  return channel
    .request('account/read', { refreshToken: true }, refreshLimitMs)
    .then(
      () => true,
      () => false,
    )
    .finally(release);
}
