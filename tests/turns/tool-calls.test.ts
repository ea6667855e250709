import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { talkToModel } from '../support/talk-to-model.ts';

test('a server that gives all its calls one id has each of them run', async () => {
  const { model, say, runsAre } = await talkToModel();
  const write = (content: string) => ({ tool: 'files.write', args: { path: 'note.txt', content }, id: 'call_0' });
  model.reply(write('Milk'), write('Bread'), { tool: 'files.read', args: { path: 'note.txt' }, id: 'call_0' }, 'Done.');
  await say('Note it');
  await runsAre('done');
  expect(model.requests.at(-1)?.results.at(-1)?.text).toContain('Bread');
});

test('the live entry names the call that runs', async () => {
  const { model, say, working } = await talkToModel();
  model.reply({ tool: 'shell.exec', args: { command: `"${process.execPath}" -e "setTimeout(String, 20000)"` } });
  await say('Wait');
  await expect.poll(working).toMatchObject([{ step: expect.stringContaining('-e') }]);
});

test('an output that the journal cuts is kept whole in the file store', async () => {
  const { model, say, runs, runsAre, page, runtime } = await talkToModel();
  for (let n = 100; n < 400; n++) writeFileSync(join(runtime.data, 'workspace', `${n} ${'lorem '.repeat(20)}.txt`), '');
  model.reply({ tool: 'files.list', args: {} }, 'Read.');
  await say('Read it');
  await runsAre('done');
  const runId = (await runs())[0]!.id;
  const lastResult = async () =>
    (await page.call('runs.items', { runId })).findLast(({ kind }) => kind === 'tool_result');
  await expect.poll(async () => (await lastResult())?.data.outputBlob).toBeDefined();
  const { output, outputBlob } = (await lastResult())!.data;
  expect(output).not.toContain('399 lorem');
  const [file] = runtime.withData((db) =>
    db.all<{ size: number }>('SELECT size FROM files WHERE id = ?', [String(outputBlob)]),
  );
  expect(file?.size).toBeGreaterThan(28_800);
  expect(runtime.problems()).toEqual([]);
});
