import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import type { ErrorData } from '../../../../common/errors.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { newId, systemId } from '../../../../common/ids.ts';
import { assertPaidUseAllowed, paidUseReason } from '../../../../common/models/accounts/paid-use.ts';
import type { PaidUseCause } from '../../../../common/models/accounts/paid-use-texts.ts';
import type { Account } from '../../../../common/records/account.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { Engine } from '../../../engines/contract/engine.ts';
import type { EngineResult } from '../../../engines/contract/engine-request.ts';
import type { Services } from '../../../services.ts';
import type { TestModel } from './pick-test-model.ts';

export const testTurnLimitMs = minuteMs;

export interface TestTurn {
  result: EngineResult;
  ms: number;
  timedOut: boolean;
  /** Set when the turn's own usage reading showed that it went on at extra cost. */
  paidCause?: PaidUseCause;
}

/** One turn without tools. It never fails, and is refused or cut where it would be paid use that is off. */
export async function runTestTurn(
  services: Services,
  engine: Engine,
  account: Account,
  { model, effort }: TestModel,
): Promise<TestTurn> {
  const { accounts, settings, clock, paths } = services;
  const startedAt = clock.now();
  const timeLimit = AbortSignal.timeout(testTurnLimitMs);
  const cut = new AbortController();
  const current = () => accounts.get(account.id) ?? account;
  let paidCause: PaidUseCause | undefined;
  let result: EngineResult;
  try {
    const cwd = join(paths.temp, 'helper');
    mkdirSync(cwd, { recursive: true, mode: 0o700 });
    result = await engine.run({
      runId: newId('run', startedAt),
      agentId: systemId,
      account,
      model,
      effort,
      system: { stable: 'I am a connection check.', volatile: '' },
      input: [{ type: 'text', text: 'Reply with the single word OK.' }],
      tools: [],
      callTool: async () => ({ content: [{ type: 'text', text: 'No tools in this call.' }], isError: true }),
      readOnly: true,
      cwd,
      signal: AbortSignal.any([timeLimit, cut.signal]),
      beforeDispatch: () => assertPaidUseAllowed(settings, current(), 'test turn', { now: clock.now(), model }),
      onEvent: (event) => {
        if (event.type !== 'limits') return;
        attempt(() => accounts.updateLimits(account.id, event.limits));
        paidCause ??= paidUseReason(settings, current(), event.limits, { now: clock.now(), model });
        if (paidCause) cut.abort();
      },
    });
  } catch (error) {
    const unknown: ErrorData = { code: 'internal', message: 'The test turn could not start.' };
    result = { text: '', stop: 'error', error: error instanceof OstrelError ? error.toData() : unknown };
  }
  return { result, ms: clock.now() - startedAt, timedOut: timeLimit.aborted, paidCause };
}
