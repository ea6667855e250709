import { attempt } from '../../../../common/attempt.ts';
import { assertPaidUseAllowed } from '../../../../common/models/accounts/paid-use.ts';
import type { UsageLimits } from '../../../../common/records/account.ts';
import { redactTokens } from '../../../../common/redaction/redact-tokens.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { modelFetch } from '../../../net/outgoing/model-fetch.ts';
import type { Services } from '../../../services.ts';
import { codexUsage } from '../../accounts/usage/codex-usage.ts';
import { planHeaders } from '../../http/account-headers.ts';
import { bodyChunks, readErrorBody } from '../../http/read-body.ts';
import { refusalIn } from '../../http/refusal-in.ts';
import type { LeanCandidate } from './lean-candidates.ts';
import { readPlanToken, refreshPlanLogin } from './plan-token.ts';
import type { LeanReply } from './read-lean-stream.ts';
import { readLeanStream } from './read-lean-stream.ts';

const maxAnswerBytes = 8 * mebibyte;

/** One request to the plan, and a second one after a refused token was renewed. */
export async function postLeanRequest(
  services: Services,
  { account, model }: LeanCandidate,
  body: string,
  signal: AbortSignal,
): Promise<LeanReply> {
  const { accounts, settings, clock, outside } = services;
  for (let pass = 1; ; pass++) {
    const login = await readPlanToken(services, account);
    assertPaidUseAllowed(settings, accounts.get(account.id), 'helper call', { now: clock.now(), model: model.model });
    const response = await modelFetch(outside)(`${outside.addresses.chatGpt}/backend-api/codex/responses`, {
      method: 'POST',
      headers: {
        ...planHeaders(login),
        'Content-Type': 'application/json',
        Accept: 'text/event-stream',
        originator: 'tamsel',
      },
      body,
      signal,
    });
    const limits = headerLimits(response.headers, clock.now());
    if (limits) attempt(() => accounts.updateLimits(account.id, limits));
    if (response.ok) return readLeanStream(await readWhole(response));
    const said = await readErrorBody(response);
    if (response.status === 401 && pass === 1 && (await refreshPlanLogin(services, account))) continue;
    services.catalog.hearRefusal(account, model.model, refusalIn(said, clock.now()));
    throw new Error(`HTTP ${response.status}: ${firstChars(redactTokens(said, [login.token, login.accountId]), 200)}`);
  }
}

async function readWhole(response: Response): Promise<string> {
  const chunks: Uint8Array[] = [];
  for await (const chunk of bodyChunks(response, maxAnswerBytes)) chunks.push(chunk);
  return Buffer.concat(chunks).toString('utf8');
}

function headerLimits(headers: Headers, now: number): UsageLimits | undefined {
  const windowOf = (name: string) => {
    const figure = (part: string) => Number.parseFloat(headers.get(`x-codex-${name}-${part}`) ?? '');
    const resetsAt = figure('reset-at');
    return {
      // A plan in extra usage reports more than 100 %, a reading that must not be dropped as invalid.
      usedPercent: Math.min(100, figure('used-percent')),
      windowDurationMins: figure('window-minutes'),
      resetsAt: resetsAt > 0 ? resetsAt : undefined,
    };
  };
  const limits = codexUsage({ rateLimits: { primary: windowOf('primary'), secondary: windowOf('secondary') } }, now);
  return limits && { ...limits, partial: true };
}
