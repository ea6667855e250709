import { expect, test } from 'vitest';
import type { CalendarEntry, MeetingFacts } from '../../../common/records/calendar-entry.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { TasksRepo } from '../../tasks/store/tasks-repo.ts';
import { CalendarRepo } from './calendar-repo.ts';

const from = Date.UTC(2026, 2, 2);
const to = from + 24 * hourMs;
const ids = (entries: { id: string }[]) => entries.map(({ id }) => id).join(' ');

function entry(id: string, fields: Partial<CalendarEntry> = {}): CalendarEntry {
  const place = { ownerId: 'human', kind: 'event', sourceId: 'local', setBy: 'person', state: 'planned' } as const;
  const times = { startAt: from, endAt: from + hourMs, createdAt: 1, updatedAt: 1 };
  return { id, ...place, ...times, createdBy: 'human', rev: 0, ...fields };
}

async function openRepo() {
  const { db } = await testServices();
  return { db, repo: new CalendarRepo(db, { zone: () => 'UTC', person: () => 'human' }) };
}

test('an entry comes back whole, and a save needs the revision read', async () => {
  const { db, repo } = await openRepo();
  const facts: MeetingFacts = { location: 'Room 2', attendees: ['ann@example.org'], response: 'organizer' };
  const whole = {
    title: '',
    notes: 'n',
    allDay: true,
    tz: 'UTC',
    externalId: 'x',
    etag: '"1"',
    readOnly: true,
  } as const;
  const stored = entry('cev_1', { ...whole, sourceId: 'cal_1', setBy: 'sync', meeting: facts });
  repo.insert(stored);
  expect(repo.get('cev_1')).toEqual(stored);

  const bare = entry('cev_1', { sourceId: 'cal_1', rev: 1, meeting: {} });
  expect([repo.save(bare, 7), repo.get('cev_1')]).toEqual([false, stored]);
  expect(repo.save(bare, 0)).toBe(true);
  const { meeting: _, ...withoutMeeting } = bare;
  expect(repo.get('cev_1')).toEqual(withoutMeeting);
  db.run("UPDATE calendar_events SET meeting = '{oops'");
  expect(repo.get('cev_1')).toEqual(withoutMeeting);
});

test('a window holds what reaches into it, of visible calendars and of one owner', async () => {
  const { db, repo } = await openRepo();
  insertRows(db, 'calendar_sources', { id: 'seen', label: 'B' }, { id: 'hidden', visible: 0 });
  const past = { startAt: from - hourMs };
  repo.insert(entry('ends', { ...past, endAt: from }));
  repo.insert(entry('reaches', { ...past, endAt: from + 1 }));
  repo.insert(entry('begins', { startAt: to, endAt: to + 1 }));
  repo.insert(entry('mirrored', { sourceId: 'seen', startAt: from + 2 }));
  repo.insert(entry('unseen', { sourceId: 'hidden' }));
  repo.insert(entry('ann', { ownerId: 'per_ann00000' }));
  const tasks = new TasksRepo(db);
  tasks.insert(sampleTask('long', { at: from - 20 * hourMs, minutes: 1440 }));
  tasks.insert(sampleTask('over', { at: from - 20 * hourMs, minutes: 1200 }));
  tasks.insert(sampleTask('agent', { assigneeId: '1.1.5', status: 'done', completedAt: from }));

  expect(ids(repo.inRange('human', from, to))).toBe('long reaches mirrored');
  expect(ids(repo.todosInRange(null, from, to).map(({ row }) => row))).toBe('agent');
  expect([repo.get('unseen')?.id, repo.get('long')?.kind, repo.get('none')]).toEqual(['unseen', 'todo', undefined]);
});

test('a series is its own id and those of its occurrences, whatever characters they hold', async () => {
  const { repo } = await openRepo();
  for (const externalId of ['a_b%', 'a_b%_1', 'a_b%_', 'A_B%_2', 'axb%_3', 'a_b%c', 'a_b']) {
    repo.insert(entry(externalId, { sourceId: 'cal_1', externalId }));
  }
  expect(ids(repo.bySeries('cal_1', 'a_b%')).split(' ').sort()).toEqual(['a_b%', 'a_b%_', 'a_b%_1']);
});
