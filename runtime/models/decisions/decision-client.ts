import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { assertPaidUseAllowed, isPaidUseOffError } from '../../../common/models/accounts/paid-use.ts';
import type { Account } from '../../../common/records/account.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { isTimedOut, timeLimit } from '../../../common/time/time-limit.ts';
import { modelFetch } from '../../net/outgoing/model-fetch.ts';
import type { Services } from '../../services.ts';
import { accountHeaders } from '../http/account-headers.ts';
import { discardBody, readModelJson } from '../http/read-body.ts';
import { decisionRoute } from '../uses/decision-route.ts';
import type { DecisionBackend, DecisionQuestion, DecisionRequest, RawDecision } from './decision.ts';
import { decisionBody, readDecisionAnswer } from './decision-wire.ts';

const endpoint = '/divaduriv';
/** This hosting service wants its keys under a scheme of its own. */
const apiKeyHost = /(?:^|\.)baseten\.co$/;

/** The decision API that the person connected. A connection that fails rests, longer each time. */
export class DecisionClient implements DecisionBackend {
  readonly id = 'divaduriv';
  readonly #rests = new Map<string, { failures: number; until: number }>();

  constructor(private readonly services: Services) {}

  available(): boolean {
    const route = decisionRoute(this.services);
    return !!route && (this.#rests.get(route.account.id)?.until ?? 0) <= this.services.clock.now();
  }

  async decide(request: DecisionRequest, signal: AbortSignal): Promise<RawDecision> {
    const route = decisionRoute(this.services);
    if (!route) throw new Error('no decision connection');
    const { id } = route.account;
    try {
      const answer = await decisionHttpCall(this.services, route.account, route.model, request, signal);
      this.#rests.delete(id);
      return answer;
    } catch (error) {
      if (!isPaidUseOffError(error) && (!signal.aborted || isTimedOut(signal))) this.#rest(id);
      throw error;
    }
  }

  #rest(id: string): void {
    const failures = (this.#rests.get(id)?.failures ?? 0) + 1;
    this.#rests.set(id, { failures, until: this.services.clock.now() + backoffDelay(failures, backoffTable.work) });
  }
}

/** One question to a decision connection, unless it would be paid use that is off. */
export async function decisionHttpCall(
  { accounts, settings, clock, outside }: Pick<Services, 'clock' | 'outside' | 'settings' | 'accounts'>,
  { id, label }: Account,
  model: string,
  request: DecisionQuestion,
  signal: AbortSignal,
): Promise<RawDecision> {
  const key = await accounts.apiKey(id);
  // Reading the key can take long, so the account is looked at after it.
  const account = accounts.get(id);
  if (!account) throw new Error(`${label} is no longer available.`);
  assertPaidUseAllowed(settings, account, 'decision call', { now: clock.now(), model });
  const base = (account.baseUrl ?? '').replace(/\/+$/, '');
  const url = new URL(base.endsWith(endpoint) ? base : base + endpoint);
  const scheme = apiKeyHost.test(url.hostname) ? 'Api-Key' : 'Bearer';
  const response = await modelFetch(outside)(url.href, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...accountHeaders(key, scheme) },
    body: decisionBody(model, request),
    signal: timeLimit((url.protocol === 'http:' ? 20 : 8) * secondMs, signal),
  });
  if (response.ok) return readDecisionAnswer(await readModelJson(response), request, `${id}:${model}`);
  await discardBody(response);
  throw new Error(`${label}: the decision server answered HTTP ${response.status}`);
}
