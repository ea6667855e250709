import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import type { WebSocket } from 'ws';
import { systemClock } from '../../common/time/clock.ts';
import { useFakeTimers } from '../../tests/support/fake-timers.ts';
import { cutLostSockets, KeepAlive } from './keep-alive.ts';

test('a silent socket is cut after four intervals, but not right after the computer slept', () => {
  useFakeTimers();
  const socket = () =>
    Object.assign(new EventEmitter() as WebSocket, { ping: vi.fn(), send: vi.fn(), terminate: vi.fn() });
  const [silent, page] = [socket(), socket()];
  const onSilent = vi.fn();
  const keepAlive = new KeepAlive(systemClock, onSilent);
  for (const watched of [silent, page]) keepAlive.add(watched);
  keepAlive.page(page);

  vi.advanceTimersByTime(60_000);
  expect([onSilent.mock.calls, silent.send.mock.calls, page.send.mock.calls]).toEqual([[], [], Array(4).fill(['{}'])]);
  page.emit('pong', Buffer.alloc(0));
  vi.advanceTimersByTime(15_000);
  expect(onSilent.mock.calls).toEqual([[silent, 75_000]]);
  expect(silent.terminate).toHaveBeenCalled();

  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(15_000);
  expect(page.terminate).not.toHaveBeenCalled();
  page.emit('close');
  expect(vi.getTimerCount()).toBe(0);
});

test('a socket on an address that this PC has no more is cut at once, and a page tells how far away it is', () => {
  useFakeTimers();
  const keepAlive = new KeepAlive(systemClock);
  const terminate = vi.fn();
  const onTrip = vi.fn();
  const on = (address?: string) => {
    const socket = Object.assign(new EventEmitter() as WebSocket, { ping() {}, send() {}, terminate });
    keepAlive.add(socket, address);
    return socket;
  };
  const [page] = [on('127.0.0.7'), on(undefined), on('203.0.113.9')];
  expect([cutLostSockets(), terminate.mock.calls.length]).toEqual([1, 1]);

  keepAlive.page(page!, onTrip);
  vi.advanceTimersByTime(15_040);
  page!.emit('pong', Buffer.alloc(0));
  page!.emit('pong', Buffer.alloc(0));
  expect(onTrip.mock.calls).toEqual([[{ ms: 40, at: Date.now() }]]);
  keepAlive.stop();
});
