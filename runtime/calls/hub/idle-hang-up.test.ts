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
  const agent = { speaks: false };
  const voice = { isSpeaking: () => agent.speaks, say: tell, end: tell };
  return { clock, timers, told, agent, watch: (paidSince?: number) => idle.watch({ ...voice, paidSince }) };
}

test('a call in which nobody speaks is ended after a warning', async () => {
  const { timers, told, watch } = hangUp();
  const voice = watch();
  await timers.pass(4 * minuteMs);
  voice.heard();
  await timers.pass(5 * minuteMs);
  expect(told).toEqual(['Still there? I hang up in a minute.']);
  voice.heard();
  await timers.pass(6 * minuteMs);
  expect(told.slice(1)).toEqual([told[0], 'Nobody spoke for 6 minutes – the call ended.']);
  expect(timers.pending.size).toBe(0);
});

test('nobody hangs up on a person who listens, but on agents who talk to an empty room', async () => {
  const { timers, told, watch, agent } = hangUp();
  watch();
  agent.speaks = true;
  await timers.pass(20 * minuteMs);
  agent.speaks = false;
  await timers.pass(4 * minuteMs);
  expect(told).toEqual([]);
  await timers.pass(minuteMs);
  expect(told).toEqual(['Still there? I hang up in a minute.']);
  agent.speaks = true;
  await timers.pass(4 * minuteMs);
  expect(told).toHaveLength(1);
  await timers.pass(minuteMs);
  expect(told).toHaveLength(2);
});

test('the hour of a call on paid voices runs on with the next voice', async () => {
  const { clock, timers, told, watch } = hangUp();
  const begun = clock.now();
  const speak = async (voice: { heard(): void }, minutes: number) => {
    for (let minute = 0; minute < minutes; minute++) {
      voice.heard();
      await timers.pass(minuteMs);
    }
  };
  const first = watch(begun);
  await speak(first, 30);
  first.stop();
  await speak(watch(begun), 29);
  expect(told).toEqual([]);
  await timers.pass(minuteMs);
  expect(told).toEqual(['A call on a paid voice ends after 60 minutes – the call ended. Call again to go on.']);
});
