import { expect, onTestFinished } from 'vitest';
import { humanId } from '../../common/ids.ts';
import type { Engine } from '../../runtime/engines/contract/engine.ts';
import type { EngineRequest, EngineResult } from '../../runtime/engines/contract/engine-request.ts';
import { EngineRegistry } from '../../runtime/engines/engine-registry.ts';
import { FakeEngine } from '../../runtime/engines/fake/fake-engine.ts';
import { ensureDemoAccount } from '../../runtime/models/accounts/start-accounts.ts';
import type { Environment } from '../../runtime/outside/addresses.ts';
import { reconcile } from '../../runtime/start/reconcile.ts';
import { Dispatcher } from '../../runtime/turns/dispatcher.ts';
import type { Stop } from '../../runtime/turns/journal/why-ended.ts';
import type { ExecutorOptions } from '../../runtime/turns/run/execute-turn.ts';
import { RunningTurns } from '../../runtime/turns/running-turns.ts';
import { testCompany } from './test-company.ts';

/** An attempt that waits for the test to play the engine. */
interface PlayedAttempt extends EngineRequest {
  /** What is new in its input, without the record that a fresh session starts from. */
  text: string;
  /** Gives the engine's result, and waits until the dispatcher has acted on it. */
  end(result: string | Partial<EngineResult>): Promise<void>;
}

/** The owner presses Stop at one turn. */
export const ownersStop: Stop = { by: humanId, at: 0, kind: 'turn' };

/** The test company with a running dispatcher, whose engine the test plays. It stops when told, unless `deaf`. */
export async function testTurns(
  options: Partial<ExecutorOptions> & { engine?: Partial<Engine>; deaf?: boolean; env?: Environment } = {},
) {
  const company = await testCompany({}, options.env);
  const { services } = company;
  const attempts: PlayedAttempt[] = [];
  const play = (request: EngineRequest) =>
    new Promise<EngineResult>((resolve) => {
      if (!options.deaf) request.signal.addEventListener('abort', () => resolve({ text: '', stop: 'interrupted' }));
      const end: PlayedAttempt['end'] = async (result) => {
        resolve({ text: '', stop: 'done', ...(typeof result === 'string' ? { text: result } : result) });
        await settled();
      };
      attempts.push({
        ...request,
        text: request.input
          .map((item) => ('text' in item ? item.text : ''))
          .join('\n')
          .replace(/^My context so far .*\nWhat is new:\n/s, ''),
        end,
      });
    });
  services.engines = new EngineRegistry({ fake: () => Object.assign(new FakeEngine(play), options.engine) });
  await ensureDemoAccount(services);
  await services.catalog.refresh();
  const ramGate = { acquire: async () => () => {} };
  const start = () => {
    services.turns = new RunningTurns(services, { ramGate, ...options });
    services.dispatcher = new Dispatcher(services);
    services.scheduler.start();
    services.dispatcher.start();
  };
  const restart = async () => {
    await services.dispatcher.stop();
    await services.scheduler.stop();
    attempts.length = 0;
    const { runIds } = reconcile(services);
    services.ownership.recover({ interruptedRuns: runIds });
    start();
    await settled();
  };
  start();
  onTestFinished(async () => {
    for (const attempt of attempts) void attempt.end({ stop: 'interrupted' });
    await services.dispatcher.stop();
    await services.scheduler.stop();
  });

  return {
    ...company,
    /** The attempts that have started and that the test has not taken yet. */
    attempts,
    async next(): Promise<PlayedAttempt> {
      await settled();
      expect(attempts).not.toHaveLength(0);
      return attempts.shift()!;
    },
    /** The runtime ends without a word, and starts again. Attempts that it had begun must not be ended any more. */
    async crash(): Promise<void> {
      services.turns.runner.live.clear();
      await restart();
    },
    /** For an update, say: the turns that run are cut off in good order. */
    restart,
    async pass(ms: number): Promise<void> {
      services.clock.advance(ms);
      services.scheduler.tick('manual');
      services.dispatcher.retryHeld();
      await settled();
    },
    answers: (chatId: string) => services.chats.messages(chatId).filter(({ authorKind }) => authorKind === 'agent'),
  };
}

/** Turns wait for nothing but promises, files and rounds of the event loop, and these are more than a test's turns need. */
export async function settled(): Promise<void> {
  // On a busy machine a prompt alone may take twenty, and a file as long as it likes.
  for (let round = 0; round < 60; round++) {
    await new Promise(setImmediate);
    if (process.getActiveResourcesInfo().some((name) => name.startsWith('FSReq'))) round = 0;
  }
}
