import type { ErrorData } from '../../../../common/errors.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { paidUseReason } from '../../../../common/models/accounts/paid-use.ts';
import type { PaidUseCause } from '../../../../common/models/accounts/paid-use-texts.ts';
import type { Account } from '../../../../common/records/account.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { timeLimit } from '../../../../common/time/time-limit.ts';
import type { Engine } from '../../../engines/contract/engine.ts';
import type { EngineResult } from '../../../engines/contract/engine-request.ts';
import type { Services } from '../../../services.ts';
import { bookHelperCall } from '../../helper-calls/book-helper-call.ts';
import { runHelperCall } from '../../helper-calls/run-helper-call.ts';
import type { TestModel } from './pick-test-model.ts';

export type RunTestTurnNeeds = Pick<
  Services,
  'clock' | 'log' | 'paths' | 'settings' | 'accounts' | 'engines' | 'catalog' | 'spend'
>;

export const testTurnLimitMs = minuteMs;

interface TestTurn {
  result: EngineResult;
  ms: number;
  timedOut: boolean;
  /** Set when the turn's own usage reading showed that it went on at extra cost. */
  paidCause?: PaidUseCause;
}

/** One turn without tools. It never fails, and is refused or cut where it would be paid use that is off. */
export async function runTestTurn(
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
