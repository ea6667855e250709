import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FramePuller } from './frame-puller.ts';

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => void vi.useRealTimers());

function playedView() {
  const listeners = new Set<() => void>();
  const view = { state: { at: 1 }, frame: frame(1), watchers: 0 };
  const puller = new FramePuller(
    {
      watch: () => {
        view.watchers++;
        return () => view.watchers--;
      },
      current: async () => ({ state: view.state, frame: view.frame }),
      onChange: (_, changed) => {
        listeners.add(changed);
        return () => listeners.delete(changed);
      },
      on: (_, seen) => seen,
    },
    { now: () => Date.now() },
  );
  const change = (to: Partial<typeof view>) => {
    Object.assign(view, to);
    for (const listener of listeners) listener();
  };
  return { view, puller, change, signal: new AbortController().signal };
}

function frame(at: number, data = 'abc') {
  return { tab: 't1', data, width: 1, height: 1, at };
}

const viewer = { caller: 'owner', view: 'a', gapMs: 300 };
const held = { state: 1, frame: 1 };

test('a viewer gets what is new at once, and waits for the rest of its time when nothing is', async () => {
  const { view, puller, change, signal } = playedView();
  expect(await puller.pull(viewer, {}, signal)).toEqual({ state: view.state, frame: view.frame });
  const waiting = puller.pull(viewer, { after: held, waitMs: 5000 }, signal);
  await vi.advanceTimersByTimeAsync(1000);
  change({ state: { at: 2 } });
  expect(await waiting).toEqual({ state: { at: 2 } });

  const idle = puller.pull(viewer, { after: { ...held, state: 2 }, waitMs: 500 }, signal);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await idle).toEqual({ state: { at: 2 } });
  expect(view.watchers).toBe(3);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(view.watchers).toBe(0);
});

test('pictures are paced for each viewer, and states are not', async () => {
  const { puller, change, signal } = playedView();
  await puller.pull(viewer, {}, signal);
  change({ frame: frame(2) });
  const next = puller.pull(viewer, { after: held }, signal);
  await vi.advanceTimersByTimeAsync(200);
  change({ frame: frame(3) });
  await vi.advanceTimersByTimeAsync(100);
  expect(await next).toMatchObject({ frame: { at: 3 } });
  expect(await puller.pull({ ...viewer, caller: 'phone' }, { after: held }, signal)).toMatchObject({
    frame: { at: 3 },
  });
  change({ state: { at: 2 }, frame: frame(4) });
  expect(await puller.pull(viewer, { after: { state: 1, frame: 3 } }, signal)).toEqual({ state: { at: 2 } });
});

test('a large picture comes in parts, until the next one', async () => {
  const { puller, change, signal } = playedView();
  change({ frame: frame(5, 'abcdefg') });
  const first = await puller.pull(viewer, { maxBytes: 3 }, signal);
  expect(first).toMatchObject({ parts: 3, frame: { data: 'abc' } });
  expect([0, 1, 2].map((index) => puller.part(viewer, 5, index).data)).toEqual(['abc', 'def', 'g']);
  for (const [at, index] of [
    [5, 3],
    [5, -1],
    [4, 0],
  ] as const) {
    expect(() => puller.part(viewer, at, index)).toThrow('That picture is gone. Look again.');
  }
  change({ state: { at: 2 } });
  await puller.pull(viewer, { after: { state: 1, frame: 5 } }, signal);
  expect(() => puller.part(viewer, 5, 0)).toThrow('That picture is gone. Look again.');
});
