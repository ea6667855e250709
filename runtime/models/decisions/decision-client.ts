import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import { assertPaidUseAllowed, isPaidUseOffError } from '../../../common/models/accounts/paid-use.ts';
import type { Account } from '../../../common/records/account.ts';
import { freeName } from '../../../common/text/free-name.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { isTimedOut, timeLimit } from '../../../common/time/time-limit.ts';
import { modelFetch } from '../../net/outgoing/model-fetch.ts';
import type { Services } from '../../services.ts';
import { accountHeaders } from '../http/account-headers.ts';
import { discardBody, readModelJson } from '../http/read-body.ts';
import { decisionRoute } from '../uses/decision-route.ts';
import {
  type DecisionBackend,
  type DecisionQuestion,
  type DecisionRequest,
  isSameOption,
  noneOption,
  type RawDecision,
  zeroToOne,
} from './decision.ts';

const endpoint = '/divaduriv';
/** This hosting service wants its keys under a scheme of its own. */
const apiKeyHost = /(?:^|\.)baseten\.co$/;

const scoreSteps = ['Not at all (0)', 'A little (0.25)', 'Partly (0.5)', 'Mostly (0.75)', 'Fully (1)'];
const noneDescription = 'None of the other options fits, or it cannot be judged from the state.';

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
  asked: Account,
  model: string,
  request: DecisionQuestion,
  signal: AbortSignal,
): Promise<RawDecision> {
  const { id, label, baseUrl = '' } = asked;
  const key = await accounts.apiKey(asked);
  // Reading the key can take long, so the account is looked at after it.
  const account = accounts.get(id);
  if (!account) throw new Error(`${label} is no longer available.`);
  assertPaidUseAllowed(settings, account, 'decision call', { now: clock.now(), model });
  const base = withoutEnd(baseUrl, /\//);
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

/** The options by their labels, in order. A short option is its own label. */
function optionLabels(options: readonly string[] = []): Map<string, string> {
  const labels = new Map<string, string>();
  for (const [index, option] of options.entries()) {
    const numbered = `option_${index + 1}`;
    const fits = option.length <= 80 && !/[\r\n]/.test(option) && !labels.has(option);
    labels.set(fits ? option : freeName(numbered, (label) => labels.has(label), { mark: '_' }), option);
  }
  return labels;
}

function decisionBody(model: string, { type, question, options, context }: DecisionQuestion): string {
  const described = [...optionLabels(options)].map(([label, option]) => {
    return `${JSON.stringify(label)}:${JSON.stringify(option === noneOption ? noneDescription : option)}`;
  });
  // Written by hand: an object would sort labels such as "10" and "2", and an answer may name its pick by position.
  const criteria = { choice: `{${described.join(',')}}`, score: JSON.stringify(scoreSteps), predicate: '' }[type];
  const asked = `"type":"${type === 'predicate' ? 'noul' : type}","instructions":${JSON.stringify(question)}`;
  const state = JSON.stringify(context?.trim() || '(no further context)');
  return `{"model":${JSON.stringify(model)},"state":${state},"questions":{"q":{${asked}${criteria && `,"criteria":${criteria}`}}}}`;
}

function readDecisionAnswer(body: unknown, { type, options }: DecisionQuestion, by: string): RawDecision {
  const { answers } = asObject(body);
  const answer = asObject(asObject(answers).q ?? Object.values(answers ?? {})[0]);
  const confidence = asNumber(answer.confidence);
  if (type === 'choice') {
    const { choice, probability } = readChoice(answer, optionLabels(options));
    return { choice, confidence: confidence ?? probability ?? 0.5, by };
  }
  if (type === 'score') {
    const step = asNumber(answer.score);
    if (step === undefined) return { confidence: 0, by };
    return { score: zeroToOne(step / (scoreSteps.length - 1)), confidence: confidence ?? 0.6, by };
  }
  const said = answer.noul ?? answer.value ?? answer.answer;
  const truth = typeof said === 'boolean' ? Number(said) : asNumber(said);
  if (truth === undefined) return { confidence: 0, by };
  return { value: truth >= 0.5, confidence: confidence ?? Math.max(truth, 1 - truth), by };
}

function readChoice({ choice, probabilities }: JsonObject, byLabel: Map<string, string>) {
  const labels = [...byLabel.keys()];
  const said = typeof choice === 'number' ? (labels[choice] ?? '') : asText(choice);
  const label = byLabel.has(said) ? said : (labels.find((one) => isSameOption(one, said)) ?? said);
  const probability = Array.isArray(probabilities)
    ? probabilities[labels.indexOf(label)]
    : asObject(probabilities)[said];
  return { choice: byLabel.get(label) ?? said, probability: asNumber(probability) };
}
