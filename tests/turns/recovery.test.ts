import { expect, test } from 'vitest';
import type { Message } from '../../common/records/message.ts';
import { databaseFile } from '../../runtime/storage/data-paths.ts';
import { Database } from '../../runtime/storage/database.ts';
import type { HeardEvent } from '../support/rpc-client.ts';
import { longTail, slowly, talk } from './talk.ts';

type Moment = (line: Partial<Message>, event: HeardEvent['event']) => boolean;

const plain = () => `Hello ${longTail}`;
const blocks = (chatId: string) =>
  `<chat to="${chatId}">one</chat> ${longTail} <chat to="${chatId}">two</chat> ${longTail}`;
const echo = [expect.stringMatching(new RegExp(`^Echo: .*Hello ${longTail}$`, 's'))];

test.for<[string, (chatId: string) => string, Moment, unknown[]]>([
  ['once the line is stored', plain, ({ authorKind }) => authorKind === 'human', echo],
  ['at the start of the run', plain, (_, event) => event === 'run.upserted', echo],
  ['in the middle of the answer', plain, ({ state }) => state === 'streaming', echo],
  ['as the answer is posted', plain, ({ state, authorKind }) => authorKind === 'agent' && state === 'final', echo],
  ['between two blocks', blocks, ({ body }) => body === 'one', ['one', 'two']],
  ['after the last block, before the wake is finished', blocks, ({ body }) => body === 'two', ['one', 'two']],
  [
    'during a tool call',
    () => 'Hello [[hang:shell {}]]',
    (_, event) => event === 'run.item',
    [expect.stringContaining('shell not started again')],
  ],
])('killed %s: nothing is lost and nothing doubled', async ([, body, moment, expected]) => {
  const { runtime, page, say, chatId } = await talk(slowly);
  page.onEvent = ({ event, data }) => moment(data as Message, event) && runtime.child.kill('SIGKILL');
  say(body(chatId)).catch(() => {});
  await runtime.exited;

  const again = await talk({ data: runtime.data });
  await expect.poll(async () => (await again.runs()).at(-1)?.status).toBe('done');
  // Whatever else was left in the queue comes before this line's turn.
  await again.say('Ping');
  await expect.poll(async () => (await again.answers()).at(-1)?.body).toMatch(/^Echo: \[[^\]]*\] Ping$/);
  const lines = (await again.lines()).slice(0, -2);
  expect(lines.map((line) => line.body)).toEqual([body(chatId), ...expected]);
  expect(lines.every(({ state }) => state === 'final')).toBe(true);
  expect(again.runtime.problems()).toEqual([]);
});

test('asked to stop during a turn, the runtime does so in time, and the work goes on after the start', async () => {
  const { runtime, say, calling } = await talk();
  await say('Deploy [[hang:shell {}]]');
  await calling('shell');
  const killer = setTimeout(() => runtime.child.kill('SIGKILL'), 8000);
  expect(await runtime.stop()).toBe(0);
  clearTimeout(killer);

  const again = await talk({ data: runtime.data });
  await again.runsAre('interrupted', 'done');
  expect(await again.answers()).toMatchObject([
    { body: expect.stringMatching(/the app restarted.*Deploy.*shell not started again/s) },
  ]);
  expect(again.runtime.problems()).toEqual([]);
});

test('a failing engine is tried three times, the person hears of it, and the chat goes on', async () => {
  let talking = await talk();
  await talking.say('[[fail]]');
  const failed = { state: 'failed', meta: { error: 'The model could not complete this turn.' } };
  const isTriedAgain = async () => (await talking.answers()).map(({ meta }) => meta.nextTry !== undefined);
  for (const minutes of [1, 2]) {
    // The line of the try before is there until this one has failed, too.
    await talking.runsAre(...Array<'failed'>(minutes).fill('failed'));
    await expect.poll(isTriedAgain).toEqual([true]);
    expect(await talking.answers()).toMatchObject([failed]);
    await talking.runtime.stop();
    const db = new Database(databaseFile(talking.runtime));
    expect(db.run('UPDATE wakes SET due_at = due_at - ? WHERE attempts > 0', [minutes * 60_000]).changes).toBe(1);
    db.close();
    talking = await talk({ data: talking.runtime.data });
  }
  await expect.poll(isTriedAgain).toEqual([false]);

  await talking.say('Never mind');
  await talking.runsAre('failed', 'failed', 'failed', 'done');
  expect(await talking.answers()).toMatchObject([failed, { body: expect.stringContaining('Never mind') }]);
});
