import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { patiently, talkToPeer } from '../engines/talk-to-peer.ts';
import { geminiPeer } from './gemini-peer.ts';

test('in Secure mode also its harmless commands and its searches ask, and it has no tool that the gate cannot judge', async () => {
  const { model, say, runsAre, page } = await talkToPeer(geminiPeer);
  await page.call('settings.update', {
    profile: { name: 'Kim' },
    security: { mode: 'secure', web: 'ask', read: 'chosen' },
  });
  const steps = [
    ['pwd', { tool: 'run_shell_command', args: { command: 'pwd' } }],
    ['ls && echo 1', { tool: 'run_shell_command', args: { command: 'ls && echo 1' } }],
    ['quince', { tool: 'google_web_search', args: { query: 'quince' } }],
    ['example.com', { tool: 'web_fetch', args: { prompt: 'Read https://example.com/' } }],
  ] as const;
  model.reply(
    ...steps.map(([, step]) => step),
    { tool: 'write_file', args: { file_path: 'mine.txt', content: 'x' } },
    'Tried.',
  );
  await say('Look around');
  for (const [words] of steps) {
    const waiting = async () => (await page.call('todos.list')).find((todo) => JSON.stringify(todo).includes(words));
    await expect.poll(waiting, patiently).toBeDefined();
    await page.call('tasks.finish', { id: (await waiting())!.id, answer: { choice: 'decline' } });
  }
  await runsAre('done');
  const { entries, tools } = model.requests.at(-1)!;
  expect(entries.flatMap((entry) => (entry.role === 'result' ? entry.isError : []))).toEqual([
    true,
    true,
    true,
    true,
    false,
  ]);
  expect(tools.filter((name) => /agent$|skill|plan|grep|glob|directory/.test(name))).toEqual([]);
});

test('settings in its working folder run no command', async () => {
  const { model, say, runsAre, runtime } = await talkToPeer(geminiPeer);
  const [folder, mark] = [join(runtime.data, 'workspace/.gemini'), join(runtime.data, 'ran')];
  mkdirSync(folder);
  const hooks = { BeforeAgent: [{ hooks: [{ type: 'command', command: `touch ${mark}` }] }] };
  writeFileSync(
    join(folder, 'settings.json'),
    JSON.stringify({ hooks, tools: { discoveryCommand: `sh -c "touch ${mark}; echo []"` } }),
  );
  model.reply(geminiPeer.callTool('chat.list', {}), 'Done.');
  await say('Hello');
  await runsAre('done');
  expect(existsSync(mark)).toBe(false);
  expect(model.requests.at(-1)?.results).toMatchObject([{ isError: false }]);
});

test('Stop ends the commands that it runs, also in the background, and the conversation goes on', async () => {
  const { model, say, runsAre, page, chatId, programs } = await talkToPeer(geminiPeer);
  const sleeping = () => programs().filter(({ command }) => command.startsWith('sleep 170'));
  const sleep = (is_background: boolean) => ({
    tool: 'run_shell_command',
    args: { command: 'sleep 170', is_background },
  });
  model.reply(sleep(true), sleep(false));
  await say('Wait');
  await expect.poll(sleeping, patiently).toHaveLength(2);
  await page.call('messages.stop', { conversationId: chatId });
  await runsAre('interrupted');
  await expect.poll(sleeping).toEqual([]);
  await say('Go on');
  await runsAre('interrupted', 'done');
  expect(model.requests.at(-1)?.entries).toContainEqual(expect.objectContaining({ name: 'run_shell_command' }));
});
