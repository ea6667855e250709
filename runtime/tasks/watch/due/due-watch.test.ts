import { expect, onTestFinished, test, vi } from 'vitest';
import { setFields } from '../../../../common/columns.ts';
import { dayMs, hourMs, minuteMs } from '../../../../common/time/durations.ts';
import { sampleTask } from '../../../../tests/support/sample-task.ts';
import { watchedCompany } from '../watched-company.test-support.ts';

async function ringing() {
  const company = await watchedCompany();
  const notices = company.heard('notify');
  /** The titles of the notices since the last look. */
  const rung = () => notices.splice(0).map(({ title }) => title);
  return { ...company, notices, rung, inMs: (ms: number) => ({ at: company.services.clock.now() + ms }) };
}

test('a to-do rings once, on time, behind any number of overdue ones, and not again after a restart', async () => {
  const { services, timers, add, notices, rung, inMs, restart } = await ringing();
  services.db.tx(() => {
    for (let n = 1; n <= 450; n++) services.tasks.repo.insert(sampleTask(`task_${n}`, inMs(-n * minuteMs)));
  });
  restart();
  await timers.pass(2 * minuteMs);
  expect(notices.splice(0)).toMatchObject([{ title: '450 to-dos due', body: expect.stringMatching(/ · 445 more$/) }]);

  const taskId = add('Call Bo', { notes: 'About the roof', ...inMs(90 * minuteMs) });
  services.tasks.pause(add('Paused', inMs(minuteMs)), 'human');
  await timers.pass(90 * minuteMs - 1);
  expect(rung()).toEqual([]);
  await timers.pass(1);
  expect(notices.splice(0)).toMatchObject([
    { title: 'Due: Call Bo', body: 'About the roof', taskId, tag: `due:${taskId}` },
  ]);

  restart();
  services.clock.advance(-hourMs);
  await timers.pass(dayMs);
  expect(rung()).toEqual([]);
  services.tasks.update(taskId, inMs(-1000), 'human');
  await timers.pass(0);
  expect(rung()).toEqual(['Due: Call Bo']);
  expect(services.log.problems()).toEqual([]);
});

test('a to-do that rang too early, by a clock that was ahead, rings again at its time', async () => {
  const { services, timers, add, rung, inMs, restart } = await ringing();
  add('Call Bo', inMs(dayMs));
  services.clock.advance(3 * dayMs);
  restart();
  await timers.pass(2 * minuteMs);
  expect(rung()).toEqual(['Due: Call Bo']);
  services.clock.advance(-3 * dayMs);
  services.scheduler.start();
  onTestFinished(() => services.scheduler.stop());
  restart();
  await timers.pass(dayMs);
  expect(rung()).toEqual(['Due: Call Bo']);
});

test.each(['sleep', 'restart'])(
  'what came due during a %s rings a minute later; what comes due then, at once',
  async (gap) => {
    const { services, timers, add, rung, inMs, restart } = await ringing();
    add('Missed', inMs(30 * minuteMs));
    add('On time', inMs(hourMs + 10_000));
    services.clock.advance(hourMs);
    if (gap === 'sleep') services.host.emitPower('resume');
    else restart();
    await timers.pass(10_000);
    expect(rung()).toEqual(['Due: On time']);
    await timers.pass(49_999);
    expect(rung()).toEqual([]);
    await timers.pass(1);
    expect(rung()).toEqual(['Due: Missed']);
  },
);

test('a sleep that nobody announces is noticed within a minute, and what rings late says for when it was due', async () => {
  const { services, timers, add, notices, inMs } = await ringing();
  add('Missed', inMs(5 * hourMs));
  services.clock.advance(6 * hourMs);
  await timers.pass(minuteMs);
  expect(notices).toMatchObject([{ title: 'Due: Missed', body: 'Was due 15:00' }]);
});

test('to-dos due close together share a notice; a timer and a colleague get their own', async () => {
  const { timers, add, rung, inMs, heard, ann } = await ringing();
  for (const [title, second] of Object.entries({ A: 1, B: 1, C: 3, D: 13 })) add(title, inMs(second * 1000));
  add('Tea', { widget: { type: 'timer' }, ...inMs(2000) });
  add('Hers', { assigneeKind: 'human', assigneeId: ann, ...inMs(1000) });
  const hers = heard('person.notice');
  await timers.pass(minuteMs);
  expect(rung()).toEqual(['2 to-dos due', 'Tea', '3 to-dos due', 'Due: D']);
  expect(hers).toMatchObject([{ personId: ann, title: 'Due: Hers' }]);
});

test('a to-do for a day rings when that day starts, also when the start was moved', async () => {
  const { services, timers, add, rung, inMs } = await ringing();
  add('Tuesday', inMs(14 * hourMs));
  await timers.pass(15 * hourMs);
  services.settings.update({ day: { workStart: '06:30' } });
  await timers.pass(5.5 * hourMs - 1);
  expect(rung()).toEqual([]);
  await timers.pass(1);
  expect(rung()).toEqual(['Due: Tuesday']);
});

test('a ring that cannot be written down comes later, and one that is another PC’s duty not at all', async () => {
  const { services, timers, add, rung, inMs } = await ringing();
  add('Call Bo', inMs(1000));
  vi.spyOn(services.tasks.repo, 'save').mockReturnValueOnce(false);
  await timers.pass(1000);
  expect(rung()).toEqual([]);

  const devices = services.pcs.store;
  const other = { ...devices.self()!, id: 'dev_0', fingerprint: 'other', self: false, n: undefined, user: undefined };
  devices.upsert({ ...other, status: 'online' });
  await timers.pass(5 * minuteMs);
  expect(rung()).toEqual([]);
  devices.upsert({ ...other, status: 'offline' });
  await timers.pass(minuteMs);
  expect(rung()).toEqual(['Due: Call Bo']);

  // The firm's PCs ring the to-dos that its people have from there, as long as they are there. It knows no others.
  devices.upsert({ ...other, joinedAs: 'employee', status: 'online' });
  await timers.pass(hourMs);
  services.kv.set('sync.origin', `tasks/${add('Call Max', inMs(1000))}`, other.id, 1);
  add('Call the dentist', inMs(1000));
  await timers.pass(minuteMs);
  expect(rung()).toEqual(['Due: Call the dentist']);
  devices.upsert({ ...other, joinedAs: 'employee', status: 'offline' });
  await timers.pass(minuteMs);
  expect(rung()).toEqual(['Due: Call Max']);
});

test('waits on the outside are followed up the next morning, once, and escalated when nothing comes of it', async () => {
  const { services, timers, add, takeWakes, notices, mara, ben, ida } = await ringing();
  const wait = (title: string, assigneeId?: string) => {
    const id = add(title, { assigneeId });
    services.tasks.update(
      id,
      { status: 'waiting', waitingOn: { on: 'outside', why: 'No reply yet' } },
      assigneeId ?? 'human',
    );
    return id;
  };
  const [offer, keys, visa, parcel] = [wait('Offer', ben), wait('Keys', ben), wait('Visa', ida), wait('Parcel')];
  await timers.pass(23 * hourMs - 1);
  expect(takeWakes(ben, 'Follow up')).toEqual([]);
  notices.length = 0;

  await timers.pass(1);
  const note = `Follow up on "Offer" (${offer}): No reply yet; "Keys" (${keys}): No reply yet`;
  expect(takeWakes(ben).map((wake) => [wake.reason, wake.taskId, wake.note])).toEqual([['schedule', undefined, note]]);
  expect(takeWakes(ida, 'Follow up')).toMatchObject([{ taskId: visa }]);
  expect(notices).toMatchObject([{ title: 'Task follow-up', taskId: parcel }]);
  expect(services.tasks.undo(visa, ida).status).toBe('open');

  await timers.pass(hourMs);
  expect(takeWakes(ben)).toEqual([]);
  expect(
    takeWakes(mara, 'Stuck')
      .map(({ taskId }) => taskId)
      .sort(),
  ).toEqual([offer, keys].sort());
  expect(services.log.problems()).toEqual([]);
});

test('who waits for somebody that has left hears of it within the hour', async () => {
  const { services, timers, add, takeWakes, theo, ida } = await ringing();
  const waitingOn = { on: 'who', who: ida, why: 'the numbers' } as const;
  const taskId = add('Report', { assigneeId: theo, waitingOn });
  await timers.pass(hourMs);
  expect(takeWakes(theo, 'Follow up')).toEqual([]);
  services.agents.archive(ida);
  await timers.pass(hourMs);
  const note = `Follow up on "Report" (${taskId}): the numbers (Ida has left)`;
  expect(takeWakes(theo, 'Follow up')).toMatchObject([{ taskId, note }]);
  await timers.pass(hourMs);
  expect(takeWakes(theo, 'Follow up')).toEqual([]);
});

test('a follow-up that fails is not marked as made, and a missed release is made up for', async () => {
  const { services, timers, add, takeWakes, theo } = await ringing();
  const ahead = add('Ahead');
  const behind = add('Behind', { assigneeId: theo, dependsOn: [ahead] });
  add('Offer', { assigneeId: theo, waitingOn: { on: 'outside', why: 'Post', until: services.clock.now() + 1000 } });
  vi.spyOn(services.wakes, 'wake').mockImplementationOnce(() => {
    throw new Error('disk full');
  });
  await timers.pass(1000);
  expect(services.log.problems()).toEqual(['could not deliver a task follow-up']);
  await timers.pass(minuteMs);
  expect(takeWakes(theo, 'Follow up')).toHaveLength(1);

  services.tasks.emit(services.tasks.mutate(ahead, (task) => setFields(task, { status: 'done' })));
  await timers.pass(0);
  expect(takeWakes(theo)).toMatchObject([{ reason: 'child', taskId: behind }]);
});
