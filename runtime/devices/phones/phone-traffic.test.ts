import { expect, test, vi } from 'vitest';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { PhoneTraffic } from './phone-traffic.ts';

const mib = 1024 * 1024;
const hour = 3_600_000;

test('a phone’s traffic and time are counted by the day', async () => {
  const midnight = new Date(2026, 2, 3).getTime();
  const clock = new ManualClock(midnight - hour);
  const log = memoryLog();
  const onOver = vi.fn();
  const traffic = new PhoneTraffic(log, clock, onOver);
  const overs = async () => {
    await new Promise(setImmediate);
    return onOver.mock.calls.length;
  };
  const relayed = traffic.opened('a', 'relay');
  const closed = traffic.opened('a', 'direct');
  traffic.add('a', 'relay', 64 * mib);
  expect(await overs()).toBe(0);
  traffic.add('a', 'relay', 1);
  traffic.add('a', 'relay', 1);
  expect(await overs()).toBe(1);
  expect(traffic.list()).toMatchObject([{ deviceId: 'a', via: 'direct', relay: 64 * mib + 2, overShare: true }]);

  clock.time = midnight + hour;
  closed();
  closed();
  expect(await overs()).toBe(2);
  clock.advance(hour);
  expect(traffic.list()).toEqual([{ deviceId: 'a', via: 'relay', direct: 0, relay: 0, since: midnight }]);
  // The PC sleeps for two days.
  clock.advance(48 * hour);
  relayed();
  traffic.flush();
  const reports = log.entries.filter(({ message }) => message === 'phone traffic').map(({ fields }) => fields);
  expect(reports).toMatchObject([
    { day: '2026-03-02', directShare: 100, phones: [{ directMs: hour, relayMs: 0, overShare: true }] },
    { day: '2026-03-03', directShare: 4, phones: [{ directMs: hour, relayMs: 23 * hour }] },
    { day: '2026-03-05', directShare: 0, phones: [{ directMs: 0, relayMs: 2 * hour }] },
  ]);
});
