import { expect, test, vi } from 'vitest';
import { type Deferred, deferred } from '../../../../common/deferred.ts';
import type { HeldView, LiveFrame, PulledView } from '../../../../common/records/live-view.ts';
import { useFakeTimers } from '../../../../tests/support/fake-timers.ts';
import { RpcError } from '../../foundation/link/rpc-error.ts';
import { type LiveView, LiveViewFeed } from './live-view-feed.ts';

interface State {
  at: number;
}

const picture = (at: number, data = `picture ${at}`): LiveFrame => ({ tab: 't1', data, width: 800, height: 600, at });

/** Each call waits until the test answers it. */
function startFeed({ pushed = false, ...options }: { pushed?: boolean; retryMs?: number; keep?: number } = {}) {
  const pulls: { key: string; after: HeldView; answer: Deferred<PulledView<State>> }[] = [];
  const runtime = {
    pulls,
    parts: [] as string[],
    pushed,
    subscribed: new Map<string, Deferred<{ state: State; frame?: LiveFrame }>>(),
    open: () => {},
    state: (_key: string, _state: State) => {},
    frame: (_key: string, _frame: LiveFrame) => {},
  };
  const feed = new LiveViewFeed<State>({
    push: {
      serves: () => runtime.pushed,
      subscribe(key) {
        const answer = deferred<{ state: State; frame?: LiveFrame }>();
        runtime.subscribed.set(key, answer);
        return answer.promise;
      },
      unsubscribe: async (key) => void runtime.subscribed.delete(key),
      onState: (listener) => (runtime.state = listener),
      onFrame: (listener) => (runtime.frame = listener),
    },
    pull(key, after) {
      const answer = deferred<PulledView<State>>();
      pulls.push({ key, after, answer });
      return answer.promise;
    },
    async pullPart(_key, at, index) {
      const data = runtime.parts[index];
      if (data === undefined) throw new RpcError({ code: 'not_found', message: `No part ${index} of ${at}.` });
      return { data };
    },
    onOpen: (listener) => (runtime.open = listener),
    ...options,
  });
  const watch = (key = 'a') => {
    const views: LiveView<State>[] = [];
    return { views, stop: feed.subscribe(key, (view) => views.push(view)) };
  };
  return { feed, runtime, watch };
}

const settle = () => new Promise((resolve) => setTimeout(resolve));

test('pulls one thing after another, each newer than what is held, and joins the parts of a large picture', async () => {
  const { runtime, watch } = startFeed();
  const { views, stop } = watch();
  runtime.pulls[0]!.answer.resolve({ state: { at: 1 }, frame: picture(5, 'one '), parts: 3 });
  runtime.parts = ['', 'two ', 'three'];
  await settle();
  expect(views).toEqual([{ state: { at: 1 }, frame: picture(5, 'one two three'), error: null }]);
  expect(runtime.pulls[1]).toMatchObject({ after: { state: 1, frame: 5 } });

  runtime.parts = [];
  runtime.pulls[1]!.answer.resolve({ state: { at: 1 }, frame: picture(6), parts: 2 });
  await settle();
  expect(views, 'a picture whose parts are gone').toHaveLength(1);
  expect(runtime.pulls[2]).toMatchObject({ after: { state: 1, frame: 5 } });

  const second = watch();
  expect(second.views).toEqual(views);
  stop();
  stop();
  runtime.pulls[2]!.answer.resolve({ state: { at: 2 } });
  await settle();
  expect(second.views.at(-1)).toMatchObject({ state: { at: 2 }, frame: { at: 5 } });
  expect(views).toHaveLength(1);

  second.stop();
  runtime.pulls[3]!.answer.resolve({ state: { at: 3 } });
  await settle();
  expect(runtime.pulls).toHaveLength(4);
});

test('a PC that announces an endless picture fills no memory', async () => {
  const { runtime, watch } = startFeed();
  const { views } = watch();
  runtime.parts = Array.from({ length: 1001 }, () => 'part');
  runtime.pulls[0]!.answer.resolve({ state: { at: 1 }, frame: picture(1), parts: 1001 });
  await settle();
  expect(views).toEqual([{ state: null, frame: null, error: 'The picture is too large.' }]);
});

test('a failure stays until the link opens again, and what an old link answers is dropped', async () => {
  const { feed, runtime, watch } = startFeed();
  const { views } = watch();
  runtime.pulls[0]!.answer.resolve({ state: { at: 1 }, frame: picture(1) });
  await settle();
  runtime.pulls[1]!.answer.reject(new Error('That PC is offline.'));
  await settle();
  expect(views.at(-1)).toEqual({ state: { at: 1 }, frame: picture(1), error: 'That PC is offline.' });
  expect(runtime.pulls).toHaveLength(2);

  runtime.open();
  expect(runtime.pulls[2]).toMatchObject({ after: {} });
  runtime.open();
  runtime.pulls[2]!.answer.resolve({ state: { at: 7 } });
  runtime.pulls[3]!.answer.resolve({ state: { at: 1 } });
  await settle();
  expect(views.at(-1)).toEqual({ state: { at: 1 }, frame: picture(1), error: null });

  feed.refresh('a');
  feed.refresh('a');
  expect(runtime.pulls.slice(5)).toMatchObject([{ after: { state: 1 } }]);
});

test('tries again after a pause where it may, and keeps the last pictures of views that nobody watches', async () => {
  useFakeTimers();
  const { feed, runtime, watch } = startFeed({ retryMs: 5000, keep: 2 });
  const { stop } = watch('a');
  runtime.pulls[0]!.answer.reject(new Error('No answer.'));
  await vi.advanceTimersByTimeAsync(4999);
  expect(runtime.pulls).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(runtime.pulls).toHaveLength(2);
  runtime.pulls[1]!.answer.resolve({ state: { at: 1 }, frame: picture(1) });
  stop();
  for (const key of ['b', 'c', 'd']) {
    const view = watch(key);
    runtime.pulls.at(-1)!.answer.resolve({ state: { at: 1 }, ...(key !== 'd' && { frame: picture(1) }) });
    await vi.advanceTimersByTimeAsync(0);
    view.stop();
    runtime.pulls.at(-1)!.answer.resolve({ state: { at: 1 } });
    await vi.advanceTimersByTimeAsync(0);
  }
  expect(['a', 'b', 'c', 'd'].filter((key) => feed.last(key))).toEqual(['b', 'c']);
});

test('is pushed to while somebody watches, and pulls once the browser is elsewhere', async () => {
  const { runtime, watch } = startFeed({ pushed: true });
  const { views, stop } = watch();
  runtime.subscribed.get('a')!.resolve({ state: { at: 1 }, frame: picture(1) });
  await settle();
  runtime.frame('a', picture(2));
  runtime.state('a', { at: 3 });
  runtime.frame('other', picture(4));
  expect(views.at(-1)).toEqual({ state: { at: 3 }, frame: picture(2), error: null });
  stop();
  expect(runtime.subscribed.size).toBe(0);

  runtime.pushed = false;
  const elsewhere = watch();
  expect(runtime.pulls).toHaveLength(1);
  elsewhere.stop();
  runtime.pushed = true;
  const back = watch();
  runtime.pulls[0]!.answer.resolve({ state: { at: 9 } });
  await settle();
  expect(back.views.at(-1)).toMatchObject({ state: { at: 3 } });
  expect(runtime.pulls).toHaveLength(1);
});
