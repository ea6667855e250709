import { raceAbort } from '../../../common/race-abort.ts';
import { guarded } from '../../../machine/log/log.ts';
import { engineErrors } from '../../engines/contract/engine-errors.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import { keyTwins } from '../../models/accounts/keys/key-twins.ts';
import { accountErrorKind, localizeRunError, type StoppedRun } from '../../models/accounts/marks/account-error-kind.ts';
import { markAccountAfterError, releaseAccountHold } from '../../models/accounts/marks/mark-account-after-error.ts';
import { refusalOfModel } from '../../models/http/refused-model.ts';
import type { Services } from '../../services.ts';
import { tellHeld } from '../dispatch/tell-held.ts';
import type { NoRoute } from '../route/no-route.ts';
import type { TurnRoute } from '../route/turn-route.ts';
import { gotOnBeforeFailure } from './brakes.ts';
import type { ExecutorOptions } from './execute-turn.ts';
import { followPick } from './follow-pick.ts';
import type { Attempt } from './run-attempt.ts';
import { runAttempt } from './run-attempt.ts';
import type { Turn } from './turn.ts';

const maxRenewals = 3;
/** Of one account in a turn: a key may have hundreds that its service refuses. */
const maxRefusedModels = 4;

/**
 * Attempts until one ends the turn. An account that cannot serve is left out and the turn routed again, so every
 * account gets one try; where only the model was refused, the catalog has it left out, and the account's next one is tried.
 * A session that cannot go on, or a context that overflows, is made anew.
 */
export async function runWithFailover(
  services: Services,
  turn: Turn,
  { routes, sleep }: Pick<ExecutorOptions, 'routes' | 'sleep'>,
): Promise<Attempt> {
  const exclude: string[] = [];
  const refusals: string[] = [];
  // A route may wait for an account's check; a stop does not.
  const choose = (without: string[]) => raceAbort(turn.signal, routes.choose(turn.plan.request, without));
  let renewals = 0;
  let isPaid = false;
  let isLimited = false;
  for (;;) {
    const attempt = await runAttempt(services, turn, sleep);
    const result = localizeRunError(attempt, turn.route.account);
    if (result.pickedAnew) {
      const refused = await followPick(services, turn, routes, exclude);
      if (refused) return waitsForModel(refused);
      continue;
    }
    if (attempt.mayHaveSlept && isLostConnection(result)) {
      turn.draft.withdraw();
      // Another PC may have answered meanwhile.
      await services.turns.goesOnHere(turn.runId);
      turn.cutOff('sleep');
      return result;
    }
    const account = services.accounts.get(turn.route.accountId);
    const isSameService = account?.provider === turn.route.account.provider;
    if (result.error?.details?.newKey && isSameService && !turn.signal.aborted) {
      turn.draft.withdraw();
      // It may have another server, too.
      turn.route.account = account;
      continue;
    }
    markAccounts(services, turn.route, result);
    if (result.stop === 'done' || turn.signal.aborted) return result;

    if (result.again && renewals++ < maxRenewals) {
      turn.draft.withdraw();
      turn.show({ note: 'Continued in a fresh session' });
      continue;
    }
    const reason = failoverReason(result);
    if (!reason) return result;
    isPaid ||= result.toolCalls > 0 || (result.usage?.outputTokens ?? 0) > 0;
    isLimited ||= reason === 'limit';
    const { accountId, modelId, modelName } = turn.route;
    const { declined, request } = result.error?.details ?? {};
    const isRefused = refusalOfModel(result.error) !== undefined;
    if (isRefused) refusals.push(accountId);
    const mayGoOn = isRefused && refusals.filter((id) => id === accountId).length < maxRefusedModels;
    if (!mayGoOn) exclude.push(declined ? modelId : accountId);
    const next = await choose(exclude);
    if ('why' in next) {
      const later = await choose([]);
      const asked = 'why' in later && later.bound !== undefined;
      if (next.bound && !asked) tellHeld(services, { ...turn.work, agentId: turn.work.agent.id }, next);
      // Each further try would cost as much again. A limit is lifted some day, and a try that got on was worth it.
      const isTry = isPaid && !isLimited && !gotOnBeforeFailure(services, turn);
      const isOutage = !(declined || request || isTry);
      return { ...result, accountsFailed: isOutage, held: 'why' in later, asked };
    }

    turn.draft.withdraw();
    const models = { from: modelName, to: next.modelName, fromId: modelId, toId: next.modelId };
    turn.note({ failover: { ...models, reason, afterTools: result.toolCalls > 0, steps: result.toolCalls } });
    turn.switchTo(next);
  }
}

/** The account itself may have nothing to do with it. */
function isLostConnection(result: EngineResult): boolean {
  const { setup, declined, request } = result.error?.details ?? {};
  return accountErrorKind(result) === 'overload' && !(setup || declined || request);
}

function waitsForModel({ why }: NoRoute): Attempt {
  const error = engineErrors.noModel(why);
  return { text: '', stop: 'error', error, toolCalls: 0, accountsFailed: true, held: true, asked: true };
}

function failoverReason(result: EngineResult): 'limit' | 'unavailable' | undefined {
  const { setup, declined, refused } = result.error?.details ?? {};
  const kind = accountErrorKind(result);
  if (setup || !(kind || declined || refused)) return undefined;
  return kind === 'limit' ? kind : 'unavailable';
}

/** Tells the accounts how an attempt ended. A model that declined says nothing about its account. */
function markAccounts(services: Services, { account, model }: TurnRoute, result: StoppedRun): void {
  const mark = () => {
    if (result.stop === 'done') {
      services.router.late.served(account.id);
      return releaseAccountHold(services, account);
    }
    const { declined, setup, local, quietMs } = result.error?.details ?? {};
    if (declined || setup) return;
    if (local) services.router.late.failed(account.id, { quiet: quietMs !== undefined });
    for (const failed of [account, ...keyTwins(services, account)])
      markAccountAfterError(services, failed, model, result);
  };
  const about = { accountId: account.id, kind: accountErrorKind(result) };
  guarded(services.log, 'recording the account failure failed', mark, about);
}
