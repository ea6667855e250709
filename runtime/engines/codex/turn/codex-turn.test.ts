import { expect, onTestFinished, test, vi } from 'vitest';
import { deferred } from '../../../../common/deferred.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { ManualClock } from '../../../../tests/support/manual-clock.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { CodexModels } from '../account/codex-models.ts';
import type { ThreadHandlers } from '../app-server/codex-server.ts';
import { CodexTurn } from './codex-turn.ts';

/** A turn on a Codex that answers `turn/start` when the test says so, and otherwise does nothing by itself. */
function silentCodex(more: Partial<EngineRequest> = {}, isHelper = false) {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const [stop, started, sent] = [new AbortController(), deferred<unknown>(), [] as string[]];
  let handlers: ThreadHandlers;
  const server = {
    register(_: string, given: ThreadHandlers) {
      handlers = given;
      return () => {};
    },
  };
  const rpc = {
    async request(method: string) {
      sent.push(method);
      if (method === 'turn/steer') throw new Error('no active turn to steer');
      return method === 'turn/start' ? started.promise : {};
    },
  };
  const turn = new CodexTurn(
    { options: { clock: new ManualClock() }, models: new CodexModels() } as never,
    { tools: [], signal: stop.signal, onEvent() {}, ...more } as never,
    {
      host: { server, tokenTotals: new Map(), watchers: new Set(), lateEnds: new Map() },
      rpc,
      threadId: 'thread',
      isHelper,
    } as never,
  );
  return {
    turn,
    result: turn.run([]),
    sent,
    stop: () => stop.abort(),
    hear: (method: string, params: JsonObject) => handlers.onNotification({ method, params }),
    async start() {
      started.resolve({ turn: { id: 'turn' } });
      await vi.advanceTimersByTimeAsync(0);
    },
  };
}

test('a stop does not wait for the start, and the turn that starts late is interrupted', async () => {
  const { result, stop, start, sent } = silentCodex();
  stop();
  expect(await result).toMatchObject({ stop: 'interrupted' });
  await start();
  expect(sent).toEqual(['turn/start', 'turn/interrupt']);
});

test('a line waits until the message is whole, can be called back until then, and counts once Codex reads it', async () => {
  const { turn, start, sent, hear } = silentCodex();
  await start();
  const taken: string[] = [];
  const message = { turnId: 'turn', item: { type: 'agentMessage', id: 'a', text: 'Blue.' } };
  hear('item/started', message);
  const [first, second] = ['Red?', 'Green?'].map((text) => {
    const take = () => taken.push(text);
    expect(turn.steer(text, take)).toBe(true);
    return take;
  });
  expect(sent).not.toContain('turn/steer');
  expect(turn.recall(first!)).toBe(true);
  hear('item/completed', message);
  expect(sent.filter((method) => method === 'turn/steer')).toHaveLength(1);
  expect([turn.recall(second!), taken]).toEqual([false, []]);
  hear('item/started', { turnId: 'turn', item: { type: 'userMessage', id: 'b', content: [{ text: 'Green?' }] } });
  expect(taken).toEqual(['Green?']);
});

test('a turn that Codex never ends is over 10 s after the stop, whatever other turns do', async () => {
  const { result, stop, start, hear } = silentCodex();
  hear('turn/completed', { turn: { id: 'earlier', status: 'completed' } });
  hear('item/agentMessage/delta', { turnId: 'earlier', itemId: 'a', delta: 'Old' });
  hear('item/agentMessage/delta', { turnId: 'turn', itemId: 'b', delta: 'New' });
  await start();
  stop();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await result).toMatchObject({ stop: 'interrupted', text: 'New' });
});

test('a helper whose model sends nothing is given up', async () => {
  const { result, start } = silentCodex({ outputSchema: { type: 'object' } }, true);
  await start();
  await vi.advanceTimersByTimeAsync(70_000);
  expect((await result).error).toEqual({ code: 'timeout', message: 'The model sent nothing for 60 s.' });
});

test('a model that owes a structured answer and only calls tools is interrupted', async () => {
  const { start, hear, sent } = silentCodex({ outputSchema: { type: 'object' } });
  await start();
  for (let totalTokens = 1; totalTokens <= 12; totalTokens++) {
    expect(sent).not.toContain('turn/interrupt');
    hear('thread/tokenUsage/updated', {
      turnId: 'turn',
      tokenUsage: { total: { totalTokens }, last: { totalTokens } },
    });
  }
  expect(sent).toContain('turn/interrupt');
});
