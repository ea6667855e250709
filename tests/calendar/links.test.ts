import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { dayMs } from '../../common/time/durations.ts';
import { colleagueToken } from '../support/colleague.ts';
import { crashAndRestart, launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';

/** A calendar that somebody published: its events' titles, each a day after the other from tomorrow on. */
async function publish(...titles: string[]) {
  const published = { titles, url: '' };
  const stamp = (at: number) => new Date(at).toISOString().replace(/[-:]|\.\d+/g, '');
  const server = createServer((_, response) => {
    const events = published.titles.flatMap((title, day) => {
      const at = Date.now() + (day + 1) * dayMs;
      return ['BEGIN:VEVENT', `UID:${day}`, `DTSTART:${stamp(at)}`, 'DURATION:PT1H', `SUMMARY:${title}`, 'END:VEVENT'];
    });
    response.end(['BEGIN:VCALENDAR', 'X-WR-CALNAME:Club', ...events, 'END:VCALENDAR'].join('\r\n'));
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  onTestFinished(() => void server.close());
  published.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/club.ics?token=hidden-4711`;
  return published;
}

async function titles(runtime: RuntimeProcess): Promise<unknown[]> {
  const { events } = await runtime.call('calendar.list', { from: Date.now(), to: Date.now() + 9 * dayMs });
  return events.map(({ title }) => title);
}

test('a calendar added by its link shows, outlasts a crash, hides and goes', async () => {
  const club = await publish('Training', 'Match');
  const runtime = await launchRuntime();
  const source = await runtime.call('calendar.addIcs', { url: club.url });
  expect(source).toMatchObject({ label: 'Club', kind: 'ics', status: 'ok', writable: false });
  expect(await titles(runtime)).toEqual(['Training', 'Match']);

  const again = await crashAndRestart(runtime);
  expect(await titles(again)).toEqual(['Training', 'Match']);
  const { id } = source;
  await again.call('calendar.updateSource', { id, visible: false });
  expect(await titles(again)).toEqual([]);
  await again.call('calendar.updateSource', { id, visible: true });
  expect(await titles(again)).toHaveLength(2);
  await again.call('calendar.removeSource', { id });
  expect([await titles(again), await again.call('calendar.sources')]).toEqual([[], []]);
  expect(JSON.stringify([source, again.log()])).not.toContain('hidden-4711');
  expect(again.problems()).toEqual([]);
});

test('a colleague connects calendars of their own, and none inside the owner’s network', async () => {
  const club = await publish('Training');
  const runtime = await launchRuntime();
  const { id } = await runtime.call('people.save', { name: 'Pia' });
  const token = colleagueToken(runtime, id);
  const refusal = 'Only public addresses can be read here.';
  await expect(runtime.call('calendar.addIcs', { url: club.url }, token)).rejects.toThrow(refusal);
  await runtime.call('calendar.addIcs', { url: club.url });
  expect(await runtime.call('calendar.sources', {}, token)).toEqual([]);
});
