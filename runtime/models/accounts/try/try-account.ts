import { attempt } from '../../../../common/attempt.ts';
import { type ErrorData, errorText, OstrelError } from '../../../../common/errors.ts';
import { accountReady } from '../../../../common/models/accounts/blocked.ts';
import { isPaidUseOffError, paidUseReason, paidUseRefusal } from '../../../../common/models/accounts/paid-use.ts';
import { type PaidUseCause, paidUseHint, paidUseOffText } from '../../../../common/models/accounts/paid-use-texts.ts';
import { fullWindowsReset } from '../../../../common/models/accounts/usage-windows.ts';
import { connectionIdOf } from '../../../../common/models/connection-entry.ts';
import { type Effort, effortLevels } from '../../../../common/models/effort-levels.ts';
import { tierIndex } from '../../../../common/models/model-tiers.ts';
import { providerName } from '../../../../common/models/providers.ts';
import type { Account, AccountTestResult } from '../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { cutText, firstLine } from '../../../../common/text/cut-text.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { timeLimit } from '../../../../common/time/time-limit.ts';
import type { Engine } from '../../../engines/contract/engine.ts';
import type { EngineResult } from '../../../engines/contract/engine-request.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { testDecisionConnection } from '../../decisions/test-decision-connection.ts';
import { bookHelperCall } from '../../helper-calls/book-helper-call.ts';
import { runHelperCall } from '../../helper-calls/run-helper-call.ts';
import { engineOf } from '../account-engine.ts';
import { maskKeys } from '../keys/mask-keys.ts';
import { accountErrorKind } from '../marks/account-error-kind.ts';
import { markAccountAfterError, releaseAccountHold } from '../marks/mark-account-after-error.ts';
import { claudeFreePlanText, limitText, speaksOfPlan } from './failure-texts.ts';

const testTurnLimitMs = minuteMs;

type Failure = Extract<AccountTestResult, { ok: false }>;

const tryAgain = 'try again in a moment.';

/** Whether an account works, shown by one tiny turn. A failed turn marks the account as any turn would. */
export async function tryAccount(
  services: RunTestTurnNeeds & Pick<Services, 'outside' | 'secrets' | 'notifications'>,
  id: string,
): Promise<AccountTestResult> {
  const { settings, clock } = services;
  const account = await freshAccount(services, id);
  if (!account) return failed('error', 'This account does not exist.');
  if (!account.enabled || account.state === 'disabled') return failed('error', 'This account is switched off.');
  if (account.provider === 'decision-api') return testDecisionConnection(services, account);
  if (account.provider === 'claude' && account.state === 'error' && account.plan?.trim().toLowerCase() === 'free') {
    return failed('plan', claudeFreePlanText);
  }

  const name = providerName(account.provider);
  const engine = engineOf(services, account.provider);
  const test = engine && (await pickTestModel(services, engine, account));
  if (!engine || !test) return withoutModel(account, name);
  const use = () => ({ now: clock.now(), model: test.model });
  if (paidUseReason(settings, account, undefined, use())) return freeCheck(services, engine, account, name);

  const { result, ms, timedOut, paidCause } = await runTestTurn(services, engine, account, test);
  if (result.error?.details?.newKey) return tryAccount(services, id);
  if (paidCause) return failed('paid', paidUseRefusal(account, paidCause, 'test turn', use()).message);
  if (isPaidUseOffError(result.error)) return freeCheck(services, engine, account, name);
  if (result.stop === 'done' && result.text.trim()) {
    attempt(() => releaseAccountHold(services, account));
    return { ok: true, ms, model: test.id };
  }
  if (timedOut) return failed('error', `${name} did not answer within ${testTurnLimitMs / secondMs} s – ${tryAgain}`);
  if (result.stop === 'done') return failed('error', `${name} answered with nothing – ${tryAgain}`);
  return judgeFailure(services, account, test.model, result);
}

/** Nothing else looks again at a key that was refused, and its provider may take it by now. The check is free. */
async function freshAccount({ accounts }: Pick<Services, 'accounts'>, id: string): Promise<Account | undefined> {
  const account = accounts.get(id);
  return account?.enabled && account.auth !== 'cli' && !accountReady(account) ? accounts.check(id) : account;
}

function withoutModel(account: Account, name: string): Failure {
  if (account.state === 'needs_login') return signedOut(account);
  return failed('error', account.checkMessage ?? `No model of ${name} is known yet – ${tryAgain}`);
}

/** Listing the models costs nothing, and shows at least that the key is taken. */
async function freeCheck(
  services: Pick<Services, 'outside' | 'secrets'>,
  engine: Engine,
  account: Account,
  name: string,
): Promise<Failure> {
  if (account.state === 'needs_login') return signedOut(account);
  const checked = await engine.listModels(account).then(
    ({ length }) => `Checked for free: ${length} models listed.`,
    (error) => `The free check failed: ${errorLine(services, errorText(error)).replace(/\.$/, '') || 'no model list'}.`,
  );
  return failed(
    'paid',
    `${paidUseOffText(`a test turn on ${name} costs money, so none ran`)}. ${checked} ${paidUseHint}`,
  );
}

function judgeFailure(
  services: Pick<Services, 'clock' | 'outside' | 'settings' | 'secrets' | 'notifications' | 'accounts'>,
  account: Account,
  model: string,
  result: EngineResult,
): Failure {
  const name = providerName(account.provider);
  const kind = accountErrorKind(result);
  const line = errorLine(services, result.error?.message ?? '');
  if ((!kind || kind === 'overload') && speaksOfPlan(line)) {
    attempt(() => services.accounts.markUnavailable(account.id, 'error'));
    return failed('plan', account.provider === 'claude' ? claudeFreePlanText : line);
  }
  attempt(() => markAccountAfterError(services, account, model, result));
  if (kind === 'missing') return failed('missing', `${name} is not installed.`);
  if (kind === 'overload' && line.includes('is not installed')) return failed('missing', line);
  if (kind === 'billing') return failed('plan', line);
  if (kind === 'signed_out') return signedOut(account);
  if (kind !== 'limit') return failed('error', line || `${name} did not answer – ${tryAgain}`);

  const now = services.clock.now();
  const waitMs = result.error?.retryAfterMs ?? 0;
  const freeAt = waitMs > 0 ? now + waitMs : fullWindowsReset(services.accounts.get(account.id)?.limits, now, model);
  return failed('limit', limitText(freeAt, now, personZone(services)));
}

function errorLine(services: Pick<Services, 'outside' | 'secrets'>, message: string): string {
  return cutText(firstLine(maskKeys(services, message).trim()).trim(), 200);
}

function signedOut({ auth }: Account): Failure {
  return failed('signed_out', auth === 'cli' ? 'Sign-in needed' : 'The API key was not accepted');
}

function failed(reason: Failure['reason'], message: string): Failure {
  return { ok: false, reason, message };
}

type RunTestTurnNeeds = Pick<
  Services,
  'clock' | 'secrets' | 'log' | 'paths' | 'settings' | 'accounts' | 'engines' | 'catalog' | 'spend'
>;

interface TestTurn {
  result: EngineResult;
  ms: number;
  timedOut: boolean;
  /** Set when the turn's own usage reading showed that it went on at extra cost. */
  paidCause?: PaidUseCause;
}

/** One turn without tools. It never fails, and is refused or cut where it would be paid use that is off. */
async function runTestTurn(
  services: RunTestTurnNeeds,
  engine: Engine,
  account: Account,
  { id: modelId, model, effort }: TestModel,
): Promise<TestTurn> {
  const { accounts, settings, clock } = services;
  const purpose = 'test turn';
  const startedAt = clock.now();
  const signal = timeLimit(testTurnLimitMs);
  let paidCause: PaidUseCause | undefined;
  let result: EngineResult;
  try {
    result = await runHelperCall(
      services,
      engine.id,
      { account, model, effort },
      {
        purpose,
        system: 'I am a connection check.',
        input: [{ type: 'text', text: 'Reply with the single word OK.' }],
        signal,
        onEvent(event) {
          if (event.type !== 'limits') return;
          paidCause ??= paidUseReason(settings, accounts.get(account.id), event.limits, { now: clock.now(), model });
        },
      },
    );
    if (result.usage) bookHelperCall(services, {}, purpose, { account, route: { modelId }, usage: result.usage });
  } catch (error) {
    const unknown: ErrorData = { code: 'internal', message: 'The test turn could not start.' };
    result = { text: '', stop: 'error', error: error instanceof OstrelError ? error.toData() : unknown };
  }
  return { result, ms: clock.now() - startedAt, timedOut: signal.aborted, paidCause };
}

interface TestModel {
  /** The catalog's id. */
  id: string;
  model: string;
  effort: Effort;
}

/** The cheapest chat model of the account. Before the catalog knows the account, the engine is asked. */
async function pickTestModel(
  services: Pick<Services, 'settings' | 'catalog'>,
  engine: Engine,
  account: Account,
): Promise<TestModel | undefined> {
  const { catalog } = services;
  const [known] = catalog
    .list()
    .filter((entry) => entry.provider === account.provider && entry.accounts.includes(account.id) && isCheapChat(entry))
    .sort(cheaperFirst);
  if (known) return { id: known.id, model: known.model, effort: testEffort(known) };

  const connection = connectionIdOf(account, services.settings.get().providers);
  const [first] = (await engine.listModels(account).catch(() => []))
    .filter(({ hidden }) => !hidden)
    .map((listed) => ({ listed, entry: catalog.get(`${account.provider}:${listed.model}`) }))
    .filter(({ entry }) => !entry || isCheapChat(entry))
    .sort((a, b) => (a.entry && b.entry ? cheaperFirst(a.entry, b.entry) : Number(!a.entry) - Number(!b.entry)))
    .map(({ listed }) => listed);
  return first && { id: `${connection}:${first.model}`, model: first.model, effort: testEffort(first) };
}

function isCheapChat({ functions, strengths }: CatalogModel): boolean {
  return !functions?.length && strengths['cheap-chat'] !== -1;
}

function cheaperFirst(a: CatalogModel, b: CatalogModel): number {
  const cost = ({ relCost }: CatalogModel) => relCost ?? Number.MAX_VALUE;
  return cost(a) - cost(b) || tierIndex(a.tier) - tierIndex(b.tier) || (a.id < b.id ? -1 : 1);
}

function testEffort({ efforts, defaultEffort }: Pick<CatalogModel, 'efforts' | 'defaultEffort'>): Effort {
  return (
    (efforts.includes('low') ? 'low' : effortLevels.find((effort) => efforts.includes(effort))) ??
    defaultEffort ??
    'low'
  );
}
