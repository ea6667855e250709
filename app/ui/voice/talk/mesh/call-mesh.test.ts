import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CallMesh } from './call-mesh.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('somebody in the call who is never heard is missed until they leave', () => {
  const missed: unknown[] = [];
  const mesh = new CallMesh({
    iceServers: [],
    microphone: async () => undefined,
    send: async () => {},
    othersSpeak() {},
    hears() {},
    misses: (...change) => missed.push(change),
  });
  mesh.update('ben', ['ann', 'ben']);
  vi.advanceTimersByTime(20_000);
  mesh.update('ben', ['ann', 'ben']);
  expect(missed).toEqual([]);
  vi.advanceTimersByTime(10_000);
  expect(missed).toEqual([['ann', true]]);
  mesh.update('ben', ['ben']);
  expect(missed.slice(1)).toEqual([['ann', false]]);
});
