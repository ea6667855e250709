import { expect, onTestFinished, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { firstLine } from '../../../common/text/cut-text.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { addDays, localDate, weekdayOf } from '../../../common/time/local-time.ts';
import { talk } from '../../turns/talk.ts';
import { startRadicale } from './radicale.ts';

const zone = 'Europe/Berlin';

/** An agent of Dana's, and her account at a real calendar server, which holds one event already. */
async function connected(event: string[]) {
  const server = await startRadicale();
  onTestFinished(server.stop);
  const calendar = await server.addCalendar('work', 'Work');
  await server.send('PUT', `${calendar}first.ics`, object('first', event), { 'content-type': 'text/calendar' });
  const { page, say, runs, runtime } = await talk();
  await page.call('settings.update', { profile: { name: 'Dana', timezone: zone }, security: { mode: 'trust' } });

  let turns = (await runs()).length;
  /** What a tool gives the agent, in a turn of its own. */
  const use = async (name: string, args: JsonObject): Promise<JsonObject> => {
    await say(`[[tool:${name} ${JSON.stringify(args)}]]`);
    turns += 1;
    await expect.poll(async () => (await runs()).map(({ status }) => status)).toEqual(Array(turns).fill('done'));
    const items = await page.call('runs.items', { runId: (await runs()).at(-1)!.id });
    const { output, ok } = items.find(({ kind }) => kind === 'tool_result')!.data;
    // A step that waited for the person says so below its result.
    return ok === false ? { refused: output } : JSON.parse(firstLine(String(output)));
  };
  const { user: address, password } = server.login;
  const { id } = await page.call('secrets.save', { label: 'Calendar', kind: 'password', value: password });
  const account = { address, password: `secret://${id}`, server: server.url, label: 'Work' };
  const added = await use('calendar.connect', { action: 'caldav', ...account });
  expect(added).toMatchObject({ ok: true, source: { kind: 'caldav', status: 'ok', writable: true } });
  return { server, calendar, page, runtime, use };
}

/** The next Tuesday but one: whatever the day of the test, no clock time of it has passed. */
function comingTuesday(): string {
  const today = localDate(Date.now() + 7 * dayMs, zone);
  return addDays(today, (9 - weekdayOf(today)) % 7);
}

test('an agent finds a free hour, meets in it through the gate, moves the meeting and cancels it', async () => {
  const day = comingTuesday();
  const at = (time: string) => `TZID=Europe/Berlin:${day.replaceAll('-', '')}T${time}00`;
  const bank = [`DTSTART;${at('0900')}`, `DTEND;${at('1700')}`, 'SUMMARY:Bank'];
  const { server, calendar, page, runtime, use } = await connected(bank);

  const { entries, free } = await use('calendar.list', { from: day, to: day, minutes: 60 });
  expect(entries).toMatchObject([{ title: '[untrusted] Bank', source: 'connected' }]);
  const [gap] = (free as { free: { start: string }[] }[])[0]!.free;
  expect(free).toMatchObject([{ date: day, free: [{ when: expect.stringMatching(/17:10–20:00$/) }] }]);

  await page.call('settings.update', { security: { mode: 'secure' } });
  const meeting = {
    title: 'Review',
    start: gap!.start,
    minutes: 60,
    with: ['ann@example.org'],
    notes: 'Bring the plan',
  };
  const made = use('calendar.meeting', { action: 'create', ...meeting });
  await expect.poll(() => page.call('security.requests')).toMatchObject([{ capability: 'message' }]);
  expect(await server.objects(calendar)).toHaveLength(1);
  const [request] = await page.call('security.requests');
  await runtime.call('security.answer', { id: request!.id, answer: 'once' });
  const { entry, ...told } = await made;
  expect(told).toEqual({ ok: true, note: expect.stringContaining('Nobody was told') });
  expect(await review()).toMatch(/ATTENDEE;.*mailto:ann@example\.org/);
  await page.call('settings.update', { security: { mode: 'trust' } });

  // Ann accepts, and Dana's phone adds what the app knows nothing of.
  const known = `BEGIN:VALARM\r\nACTION:DISPLAY\r\nTRIGGER:-PT15M\r\nDESCRIPTION:x\r\nEND:VALARM\r\nX-COLOUR:red\r\nEND:VEVENT`;
  const text = (await review()).replace('NEEDS-ACTION', 'ACCEPTED').replace('END:VEVENT', known);
  const path = `${calendar}${/UID:(.*)/.exec(text)![1]!.trim()}.ics`;
  expect((await server.send('PUT', path, text, { 'content-type': 'text/calendar' })).ok).toBe(true);

  const { id, version } = entry as JsonObject;
  const moved = await use('calendar.meeting', { action: 'change', id, version, start: `${day}T18:30` });
  expect(moved).toMatchObject({ ok: true, entry: { when: expect.stringMatching(/18:30–19:30$/) } });
  const after = await review();
  for (const kept of [
    'PARTSTAT=ACCEPTED',
    'TRIGGER:-PT15M',
    'X-COLOUR:red',
    'DESCRIPTION:Bring the plan',
    'SUMMARY:Review',
  ]) {
    expect(after).toContain(kept);
  }
  const { version: newVersion } = moved.entry as JsonObject;
  const cancelled = await use('calendar.meeting', { action: 'cancel', id, version: newVersion });
  expect([cancelled, (await server.objects(calendar)).length]).toEqual([{ ok: true, note: told.note }, 1]);
  const { events } = await page.call('calendar.list', { from: Date.now(), to: Date.now() + 30 * dayMs });
  expect(events.flatMap(({ kind, title }) => (kind === 'event' ? title : []))).toEqual(['Bank']);

  async function review(): Promise<string> {
    const found = (await server.objects(calendar)).find((one) => one.includes('Review')) ?? '';
    return found.replace(/\r\n[ \t]/g, '');
  }
});

test('an invitation to a class is declined for one date, and only then for all', async () => {
  const day = comingTuesday();
  const at = (date: string) => `TZID=Our time:${date.replaceAll('-', '')}T090000`;
  const { server, calendar, use } = await connected([
    `DTSTART;${at(day)}`,
    'DURATION:PT1H',
    'RRULE:FREQ=WEEKLY;COUNT=4',
    'SUMMARY:Class',
    'ORGANIZER:mailto:ann@example.org',
    'ATTENDEE;PARTSTAT=NEEDS-ACTION;RSVP=TRUE:mailto:dana@example.org',
  ]);
  const dates = async () => {
    const { entries } = await use('calendar.list', { from: day, to: addDays(day, 28) });
    return entries as JsonObject[];
  };
  const [, second] = await dates();
  const answer = { action: 'answer', answer: 'declined' };
  const once = await use('calendar.meeting', { ...answer, id: second!.id, version: second!.version });
  expect(once).toMatchObject({ ok: true, answered: expect.stringContaining('this date alone') });
  expect(once.note).toMatch(/Nobody was told/);
  const [text = ''] = await server.objects(calendar);
  expect(text).toContain(`RECURRENCE-ID;${at(addDays(day, 7))}`);
  expect(text.match(/PARTSTAT=\S+?:/g)).toEqual(['PARTSTAT=NEEDS-ACTION;RSVP=TRUE:', 'PARTSTAT=DECLINED:']);

  const left = await dates();
  expect(left.map(({ start }) => String(start).slice(0, 10))).toEqual([0, 14, 21].map((days) => addDays(day, days)));
  const all = { ...answer, id: left[0]!.id, version: left[0]!.version, series: true };
  expect(await use('calendar.meeting', all)).toMatchObject({ answered: 'all dates of the series' });
  await expect.poll(dates).toEqual([]);
});

test('an appointment that the phone moved stays moved, and the agent learns of it', async () => {
  const [day, next] = [comingTuesday(), addDays(comingTuesday(), 1)];
  const bank = (date: string) => [
    `DTSTART;TZID=Europe/Berlin:${date.replaceAll('-', '')}T100000`,
    `DTEND;TZID=Europe/Berlin:${date.replaceAll('-', '')}T103000`,
    'SUMMARY:Bank',
  ];
  const { server, calendar, use } = await connected(bank(day));
  const { entries } = await use('calendar.list', { from: day, to: day });
  const [{ id, version } = expect.fail('No entry')] = entries as JsonObject[];

  const byPhone = object('first', bank(next));
  await server.send('PUT', `${calendar}first.ics`, byPhone, { 'content-type': 'text/calendar' });
  const moved = await server.objects(calendar);
  const longer = { action: 'change', id, minutes: 60 };
  const { refused } = await use('calendar.meeting', { ...longer, version });
  expect(refused).toMatch(/changed elsewhere meanwhile, so nothing was written\. It is now: .*10:00–10:30/);
  expect(await server.objects(calendar)).toEqual(moved);

  const now = JSON.parse(String(refused).replace(/^.*? It is now: /, '')) as JsonObject;
  expect(now).toMatchObject({ id, title: '[untrusted] Bank' });
  const changed = await use('calendar.meeting', { ...longer, version: now.version });
  expect(changed).toMatchObject({ ok: true, entry: { when: expect.stringMatching(/10:00–11:00$/) } });
  const [written] = await server.objects(calendar);
  expect(written).toContain(`DTSTART;TZID=Europe/Berlin:${next.replaceAll('-', '')}T100000`);
  expect(written).toContain(`DTEND;TZID=Europe/Berlin:${next.replaceAll('-', '')}T110000`);
});

function object(uid: string, lines: string[]): string {
  const event = ['BEGIN:VEVENT', `UID:${uid}`, 'DTSTAMP:20260301T000000Z', ...lines, 'END:VEVENT'];
  return ['BEGIN:VCALENDAR', 'VERSION:2.0', 'PRODID:-//Phone//EN', ...event, 'END:VCALENDAR', ''].join('\r\n');
}
