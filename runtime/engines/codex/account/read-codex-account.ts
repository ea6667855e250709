import { dropUndefined } from '../../../../common/columns.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { asObject, asText, isPlainObject } from '../../../../common/json.ts';
import type { Clock } from '../../../../common/time/clock.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { codexUsage } from '../../../models/accounts/usage/codex-usage.ts';
import type { AccountCheck } from '../../contract/engine.ts';
import type { CodexRpc } from '../app-server/codex-connection.ts';
import { CodexRpcError, methodNotFound } from '../app-server/codex-connection.ts';

export async function readCodexAccount(rpc: CodexRpc, details: boolean, clock: Clock): Promise<AccountCheck> {
  const answer = await rpc.request('account/read', { refreshToken: false }).then(asObject, () => undefined);
  if (!answer) return { state: 'error', message: 'Codex did not answer the account check.' };
  if (!isPlainObject(answer.account)) {
    return answer.requiresOpenaiAuth === false
      ? { state: 'ok' }
      : { state: 'needs_login', message: 'Sign in to Codex.' };
  }
  const { type, planType, email } = answer.account;
  const isPlan = type === 'chatgpt';
  const plan = asText(isPlan ? planType : type === 'apiKey' ? 'api' : type) || undefined;
  const read = () => rpc.request('account/rateLimits/read', { excludeResetCreditDetails: !details });
  const limits = isPlan ? codexUsage(await read().catch(() => undefined), clock.now()) : undefined;
  return dropUndefined({ state: 'ok' as const, plan, email: asText(email) || undefined, limits });
}

export async function consumeResetCredit(rpc: CodexRpc, idempotencyKey: string, creditId?: string): Promise<string> {
  try {
    const answer = await rpc.request('account/rateLimitResetCredit/consume', { idempotencyKey, creditId }, minuteMs);
    return asText(asObject(answer).outcome);
  } catch (error) {
    if (!(error instanceof CodexRpcError)) throw error;
    if (error.rpcCode !== methodNotFound && !/method not found|unknown variant/i.test(error.message)) throw error;
    throw new OstrelError('unavailable', 'This Codex version cannot use resets. Update Codex, then try again.');
  }
}
