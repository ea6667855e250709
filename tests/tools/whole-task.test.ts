import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../common/json.ts';
import type { Responder } from '../../fakes/model-server/steps.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { tempFolder } from '../support/temp-folder.ts';

test('an agent takes a task, works, hires, hands a step over, asks the person and finishes', async () => {
  const folder = tempFolder();
  const path = join(folder, 'flyer.txt');
  let quest = '';
  let answered = false;
  const use = (name: string, args: JsonObject) => ({ tool: 'tools.call', args: { name, args } });
  const options = ['Blue', 'Red'].map((label) => ({ id: label.toLowerCase(), label }));
  const firstTurn = [
    () => use('tasks.add', { title: 'Make the flyer', quest: 'new' }),
    () => use('files.write', { path, content: 'Fair' }),
    () => use('shell.exec', { command: 'echo " 2027" >> flyer.txt', cwd: folder }),
    () => use('agents.create', { name: 'Kim', role: 'Proofreader', instructions: 'I am the proofreader Kim.' }),
    () => use('tasks.add', { title: 'Proofread it', for: 'Kim', quest }),
    () => use('tasks.add', { title: 'Proofread it', for: 'Kim', quest, doneWhen: 'No typo is left' }),
    () =>
      use('tasks.add', {
        title: 'Which colour should the flyer have?',
        notes: 'The printer needs it today; blue is cheaper, red stands out.',
        ask: { type: 'choice', options },
        quest,
      }),
  ];
  const told = new Set<string>();
  const once = (what: string) => !told.has(what) && Boolean(told.add(what));
  const play: Responder = ({ system, news, input, results }) => {
    if (system.includes('I am the proofreader Kim.')) {
      const id = /## Current to-do\n(\S+)[^\n]*\nTitle: Proofread it/.exec(news)?.[1];
      return id && once('proofread') ? use('tasks.update', { id, status: 'done', result: 'No typos.' }) : '<idle/>';
    }
    if (!input.includes('Make me a flyer')) return '<idle/>';
    quest ||= /"taskId":"([^"]+)"/.exec(results[0]?.text ?? '')?.[1] ?? '';
    const next = firstTurn.shift();
    if (next) return next();
    if (answered && news.includes('Red') && once('answer')) {
      return use('tasks.update', { id: quest, status: 'done', result: 'The flyer is red.' });
    }
    return '<idle/>';
  };
  // A call is put off when a line reaches the turn at that moment; a model then makes it again.
  const lastReplies = new Map<boolean, ReturnType<Responder>>();
  const respond: Responder = (request) => {
    const isKim = request.system.includes('I am the proofreader Kim.');
    if (!request.results[0]?.text.startsWith('Not run')) lastReplies.set(isKim, play(request));
    return lastReplies.get(isKim);
  };
  const { runtime, page, say, runs } = await talkToModel('chat', { server: { respond } });
  const steps = async () => (quest ? (await page.call('tasks.get', { id: quest })).steps : []);

  await say('Make me a flyer');
  await expect.poll(async () => (await steps()).map(({ status }) => status)).toEqual(['done', 'open']);
  const ask = (await steps())[1];
  answered = true;
  await page.call('blocks.answer', { messageId: ask!.messageId!, blockIndex: 0, answer: { choice: 'red' } });
  await expect
    .poll(() => page.call('tasks.get', { id: quest }))
    .toMatchObject({ status: 'done', result: { summary: 'The flyer is red.' } });

  expect(readFileSync(path, 'utf8')).toBe('Fair 2027\n');
  const items = (await Promise.all((await runs()).map(({ id }) => page.call('runs.items', { runId: id })))).flat();
  expect(items.filter(({ kind }) => kind === 'tool_call').map(({ data }) => data.summary)).toEqual([
    'Start quest "Make the flyer"',
    expect.stringContaining('flyer.txt'),
    expect.stringContaining('echo'),
    expect.stringMatching(/^Hire agent Kim \(Proofreader, own instructions\)/),
    // Refused before it was looked into.
    undefined,
    'Add to-do "Proofread it" for Kim',
    'Add to-do "Which colour should the flyer have?"',
    `Finish ${quest}`,
  ]);
  expect(items.filter(({ data }) => data.ok === false).map(({ data }) => data.output)).toEqual([
    'A task I give needs doneWhen: the outcome in one line – what exists or changed when it is done.',
  ]);
  const room = await page.call('messages.list', { conversationId: quest });
  expect(room.filter(({ body }) => body === 'Make me a flyer')).toHaveLength(1);
  expect(runtime.problems()).toEqual([]);
});
