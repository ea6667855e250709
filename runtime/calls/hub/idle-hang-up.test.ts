import { expect, test } from 'vitest';
import { minuteMs } from '../../../common/time/durations.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { IdleHangUp } from './idle-hang-up.ts';

function hangUp() {
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const idle = new IdleHangUp(timers, () => clock.now());
  const told: string[] = [];
  const tell = (text: string) => void told.push(text);
  return { timers, told, watch: (paid: boolean) => idle.watch('call', { paid, say: tell, end: tell }) };
}

test('a call in which nobody speaks is ended after a warning', async () => {
  const { timers, told, watch } = hangUp();
  const voice = watch(false);
  await timers.pass(4 * minuteMs);
  voice.heard();
  await timers.pass(5 * minuteMs);
  expect(told).toEqual(['Still there? I hang up in a minute.']);
  voice.heard();
  await timers.pass(6 * minuteMs);
  expect(told.slice(1)).toEqual([told[0], 'Nobody spoke for 6 minutes – the call ended.']);
  expect(timers.pending.size).toBe(0);
});

test('the hour of a call on paid voices runs on with the next voice', async () => {
  const { timers, told, watch } = hangUp();
  const speak = async (voice: { heard(): void }, minutes: number) => {
    for (let minute = 0; minute < minutes; minute++) {
      voice.heard();
      await timers.pass(minuteMs);
    }
  };
  const first = watch(true);
  await speak(first, 30);
  first.stop();
  await speak(watch(true), 29);
  expect(told).toEqual([]);
  await timers.pass(minuteMs);
  expect(told).toEqual(['A call on a paid voice ends after 60 minutes – the call ended. Call again to go on.']);
});
