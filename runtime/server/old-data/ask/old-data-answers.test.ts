import { expect, onTestFinished, test } from 'vitest';
import type { Task } from '../../../../common/records/task.ts';
import { readOldProfileNote } from '../../../../machine/companies/old-profile-note.ts';
import { writeFiles } from '../../../../tests/support/folder-files.ts';
import { currentSchema, writeSchemaVersion } from '../../../storage/data-file/schema-version.ts';
import { readTakeover } from '../../../storage/takeover-record.ts';
import { companyWithOldFolder } from '../old-folder.test-support.ts';
import { startOldDataTakeover } from '../start-old-data-takeover.ts';
import { takeOverOldData } from '../take-over-old-data.ts';
import { askAboutOldData } from './ask-about-old-data.ts';
import { followOldDataAnswers } from './follow-old-data-answers.ts';

const optionsOf = (todo?: Task) =>
  (todo?.widget?.options as { value: string }[] | undefined)?.map(({ value }) => value);

/** A start that has taken over and asked, and goes on listening. */
async function asked({ schema = currentSchema, somethingLeft = true } = {}) {
  const company = await companyWithOldFolder();
  const { services } = company;
  const db = company.oldDatabase();
  writeSchemaVersion(db, schema);
  db.close();
  if (somethingLeft) writeFiles(company.old, { 'pages/p.html': '' });
  onTestFinished(startOldDataTakeover(services, 3_600_000));
  const restart = async () => {
    await takeOverOldData(services);
    await askAboutOldData(services);
    followOldDataAnswers(services);
  };
  await restart();
  return { ...company, restart, todo: services.tasks.todos()[0]! };
}

test.for<[string, string, number, number]>([
  ['yes', 'yes', 1, 0],
  ['restore', 'restore', 0, 1],
  ['no', 'no', 0, 0],
  ['a decline', 'no', 0, 0],
  ['removing it', 'no', 0, 0],
])('the question answered with %s is followed once', async ([given, stored, tasks, bringBacks]) => {
  const { services, mara, todo, restart } = await asked();
  expect(optionsOf(todo)).toEqual(['yes', 'restore', 'no']);
  expect(todo.notes).toContain('Already taken over: nothing.\n\nNot taken over: pages. The full list');

  if (given === 'removing it') services.tasks.remove(todo.id, 'human');
  else
    services.tasks.answer({
      taskId: todo.id,
      answer: { choices: [given] },
      decline: given === 'a decline',
      by: 'human',
    });
  await new Promise(setImmediate);
  expect(readTakeover(services.paths)?.answer).toBe(stored);

  await restart();
  expect(services.tasks.list({ assigneeId: mara })).toHaveLength(tasks);
  expect(services.host.requests).toEqual(Array(bringBacks).fill(['repairBringBack', currentSchema]));
  expect([services.tasks.todos(), services.log.problems()]).toEqual([[], []]);
});

test.for([{ schema: 90 }, { schema: currentSchema + 1 }])(
  'data that this version cannot open is not offered back: %j',
  async (old) => {
    const { services, todo, restart } = await asked(old);
    await restart();
    expect([optionsOf(todo), services.tasks.todos().length]).toEqual([['yes', 'no'], 1]);
  },
);

test('with nothing left to recover the folder is offered back, and again after an attempt that failed', async () => {
  const { services, todo, restart, leaveNote, old } = await asked({ somethingLeft: false });
  expect([todo.title, optionsOf(todo)]).toEqual(['Bring back all your old Tamsel data?', ['restore', 'no']]);
  Object.assign(services.host, { repairBringBack: undefined });
  services.tasks.answer({ taskId: todo.id, answer: { choice: 'restore' }, by: 'human' });
  const again = () => services.tasks.todos().map((each) => [each.notes.split('\n')[0], optionsOf(each)]);
  await expect.poll(again).toEqual([[expect.stringContaining('Only the Tamsel app'), ['restore', 'no']]]);
  services.tasks.answer({ taskId: services.tasks.todos()[0]!.id, answer: { choice: 'no' }, by: 'human' });
  await restart();

  leaveNote({ restoreProblem: 'The folder was in use.' });
  await restart();
  expect(readOldProfileNote(services.paths.data)).toEqual({
    reason: 'start_fresh',
    path: old,
    at: 1,
    restoreOffered: true,
  });
  writeFiles(old, { 'ostrel.db': 'damaged meanwhile, beyond any reading' });
  leaveNote({ restoreProblem: 'It cannot be read.' });
  await restart();
  expect(again().sort()).toEqual([
    ['It cannot be read.', undefined],
    ['The folder was in use.', ['restore', 'no']],
  ]);
});
