import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CallMesh } from './call-mesh.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const quiet: ConstructorParameters<typeof CallMesh>[0] = {
  iceServers: [],
  microphone: async () => undefined,
  send: async () => {},
  othersSpeak() {},
  hears() {},
  misses() {},
};

test('somebody in the call who is never heard is missed until they leave', () => {
  const missed: unknown[] = [];
  const mesh = new CallMesh({ ...quiet, misses: (...change) => missed.push(change) });
  mesh.update('ben', ['ann', 'ben']);
  vi.advanceTimersByTime(20_000);
  mesh.update('ben', ['ann', 'ben']);
  expect(missed).toEqual([]);
  vi.advanceTimersByTime(10_000);
  expect(missed).toEqual([['ann', true]]);
  mesh.update('ben', ['ben']);
  expect(missed.slice(1)).toEqual([['ann', false]]);
});

test('however often two windows lose each other in a long call, they try until they hear each other', async () => {
  const peers: Peer[] = [];
  class Peer extends EventTarget {
    connectionState = 'new';
    iceGatheringState = 'complete';
    localDescription = { sdp: 'v=0' };
    onconnectionstatechange?: () => void;
    constructor() {
      super();
      peers.push(this);
    }
    is(state: string) {
      this.connectionState = state;
      this.onconnectionstatechange?.();
    }
    addTransceiver() {}
    async setLocalDescription() {}
    close() {}
  }
  vi.stubGlobal('RTCPeerConnection', Peer);
  vi.stubGlobal('Audio', class {});
  vi.stubGlobal('navigator', {});
  const mesh = new CallMesh(quiet);
  mesh.update('ann', ['ann', 'ben']);
  for (let loss = 1; loss <= 6; loss++) {
    await vi.advanceTimersByTimeAsync(60_000);
    peers.at(-1)?.is('connected');
    const { length } = peers;
    await vi.advanceTimersByTimeAsync(60_000);
    expect(peers).toHaveLength(length);
    peers.at(-1)?.is('failed');
    await vi.advanceTimersByTimeAsync(1000);
    expect(peers).toHaveLength(length + 1);
  }
  mesh.close();
  const { length } = peers;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(peers).toHaveLength(length);
});
