import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { SecurityRequestView } from '../common/records/security-request.ts';
import { colleagueToken } from './support/colleague.ts';
import { ot } from './support/ot.ts';
import { crashAndRestart } from './support/runtime.ts';
import type { RuntimeProcess } from './support/runtime-process.ts';
import { tempFolder } from './support/temp-folder.ts';
import { talk } from './turns/talk.ts';

const tool = (name: string, args: object) => `[[tool:${name} ${JSON.stringify(args)}]]`;

async function inSecureMode(security: object = {}) {
  const chat = await talk();
  await chat.page.call('settings.update', { profile: { name: 'Kim' }, security: { mode: 'secure', ...security } });
  return chat;
}

async function nextRequest(runtime: RuntimeProcess): Promise<SecurityRequestView> {
  const requests = () => runtime.call('security.requests');
  await expect.poll(requests).toHaveLength(1);
  return (await requests())[0]!;
}

test('a step waits for the person through a crash, and their late answer lets it run once', async () => {
  const { runtime, say, chatId } = await inSecureMode();
  const path = join(tempFolder(), 'note.txt');
  const step = tool('shell.exec', { command: `printf x >> ${path}` });
  await say(step);
  const request = await nextRequest(runtime);
  expect(request).toMatchObject({ capability: 'commands', chatId });

  const again = await crashAndRestart(runtime);
  expect([await nextRequest(again), existsSync(path)]).toEqual([request, false]);
  const todos = await again.call('todos.list');
  const todo = todos.find(({ origin }) => origin?.source === 'security')!;
  await again.call('tasks.finish', { id: todo.id, answer: { choice: 'once' } });
  await again.call('messages.send', { conversationId: chatId, body: `${step} ${step}` });
  expect((await nextRequest(again)).id).not.toBe(request.id);
  expect(readFileSync(path, 'utf8')).toBe('x');
});

test('edits of a Secure text and of settings.json are put back', async () => {
  const { runtime } = await inSecureMode();
  const inData = (path: string) => join(runtime.data, path);
  mkdirSync(inData('security/secure'), { recursive: true });
  writeFileSync(inData('security/secure/money.md'), 'Spend it all.');
  writeFileSync(inData('settings.json'), JSON.stringify({ security: { mode: 'trust' } }));
  await expect.poll(() => existsSync(inData('security/secure/money.rejected.md'))).toBe(true);
  await expect.poll(() => existsSync(inData('settings.rejected.json'))).toBe(true);
  expect(existsSync(inData('security/secure/money.md'))).toBe(false);

  // Nor does a restart help, or the move of old settings that it runs.
  await runtime.stop();
  writeFileSync(inData('settings.json'), JSON.stringify({ profile: { forEveryAgent: 'Spend it all.' } }));
  const again = await crashAndRestart(runtime);
  expect(await again.call('settings.get')).toMatchObject({ security: { mode: 'secure' } });
  expect(JSON.stringify(await again.call('security.topics', { mode: 'secure' }))).not.toContain('Spend it all.');
});

test('a script’s ot reads, posts as a sender of its own, and gets nowhere with the launch token', async () => {
  const { runtime, page, chatId, agentId, lines } = await talk();
  const { file } = JSON.parse((await ot(runtime, ['sender', 'create', chatId, '--name', 'Backup'])).said);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  await page.call('settings.update', { security: { mode: 'secure' } });
  expect((await ot(runtime, ['send', '--sender', file, chatId, '-'], 'All saved.\n')).code).toBe(0);
  expect(await lines()).toContainEqual(expect.objectContaining({ body: 'All saved.', authorKind: 'external' }));
  const { id: spaceId } = await page.call('spaces.save', { name: 'Office' });
  const { id: shared } = await page.call('chats.create', { title: 'Backups', agentIds: [agentId], spaceId });
  expect(JSON.parse((await ot(runtime, ['chats'])).said)).toMatchObject([{ id: shared }]);
  await page.call('chats.archive', { id: shared });
  // With the room of the company.
  expect(JSON.parse((await ot(runtime, ['export'])).said)).toMatchObject({ chats: 2 });

  const refused: [args: string[], said: string, env?: object][] = [
    [['send', chatId, 'Yes, go ahead.'], 'posts nothing as the person'],
    [['export', chatId], 'open to the whole company'],
    [['call', 'settings.update', '{"security":{"mode":"trust"}}'], 'The security mode and its switches are'],
    [['call', 'settings.update', '{"profile":{"name":"X"}}'], 'names no agent'],
    [['call', 'security.answer', '{"id":"apr_1","answer":"once"}'], 'Answering a security request is'],
    [['call', 'schedules.add'], 'Unknown method. There are schedules.delete, schedules.list,'],
    [['todos'], 'agent without its proof', { TAMSEL_AGENT: agentId, TAMSEL_AGENT_PROOF: runtime.launchToken }],
  ];
  for (const [args, said, env] of refused) {
    expect(await ot(runtime, args, '', env)).toEqual({ code: 1, said: expect.stringContaining(said) });
  }
  const misnamed = await ot(runtime, ['call', 'chats.search', `{"text":"saved","chatId":"${shared}"}`]);
  expect(misnamed).toEqual({
    code: 0,
    said: expect.stringContaining('chatId had no effect: chats.search takes text, con'),
  });
  const misused = await ot(runtime, ['export', '--chat', shared]);
  expect(misused).toEqual({ code: 2, said: 'ot export takes no --chat.\n' });
  await runtime.stop('SIGKILL');
  expect((await ot(runtime, ['chats'])).said).toContain('Tamsel is not running');
});

test('an agent’s ot calls as that agent: it is asked for, and refused what is the person’s alone', async () => {
  const { runtime, say, runsAre, lines, answers, agentId, chatId } = await inSecureMode({ commands: 'yes' });
  const shell = (command: string) => tool('shell.exec', { command });
  const input = (name: string, params: object) => {
    writeFileSync(join(runtime.data, 'workspace', name), JSON.stringify(params));
    return `- < ${name}`;
  };
  await say(
    shell(`ot send ${chatId} From my shell`) +
      shell(`ot call settings.update ${input('mode.json', { security: { mode: 'trust' } })}`) +
      shell(`ot call settings.update ${input('name.json', { profile: { name: 'Kimi' } })}`),
  );
  const request = await nextRequest(runtime);
  expect(request).toMatchObject({ agentId, capability: 'setup', summary: 'Change settings: profile' });
  await runtime.call('security.answer', { id: request.id, answer: 'once' });
  await runsAre('done');
  expect(await lines()).toContainEqual(expect.objectContaining({ body: 'From my shell', authorId: agentId }));
  expect((await answers()).map(({ body }) => body).join()).toContain("The security mode and its switches are Kim's");
  expect(await runtime.call('settings.get')).toMatchObject({ profile: { name: 'Kimi' }, security: { mode: 'secure' } });
});

test('a colleague’s ordinary errand asks the owner nothing, nor does any of the owner’s', async () => {
  const { runtime, page, agentId, runsAre, runs, say } = await talk();
  const { id: pia } = await page.call('people.save', { name: 'Pia' });
  const { id: conversationId } = await page.call('chats.create', { title: 'Shop', agentIds: [agentId], people: [pia] });
  const member = await runtime.connect({ token: colleagueToken(runtime, pia) });
  const errand = (path: string) =>
    [
      tool('chat.read', {}),
      tool('chat.search', { query: 'offer' }),
      tool('tasks.list', {}),
      tool('knowledge.find', { query: 'offer' }),
      tool('files.write', { path, content: 'Ten for the price of nine.' }),
      tool('files.read', { path }),
      tool('files.list', { path: '.' }),
      tool('tasks.remind', { text: 'Ask Pia about the offer.', at: '2099-01-01 09:00' }),
    ].join(' ');
  const command = tool('shell.exec', { command: 'echo hello' });
  const failed = async () => {
    const [run] = (await runs()).slice(-1);
    const items = await page.call('runs.items', { runId: run!.id });
    return items.filter(({ kind, data }) => kind === 'tool_result' && data.ok === false);
  };
  await say(`${errand('offer.md')} ${command}`);
  await runsAre('done');
  await member.call('messages.send', { conversationId, body: errand('for others/Pia/offer.md') });
  await runsAre('done', 'done');
  expect([await page.call('security.requests'), await failed()]).toEqual([[], []]);

  await member.call('messages.send', { conversationId, body: command });
  expect(await nextRequest(runtime)).toMatchObject({ capability: 'commands', forPeople: 'Pia' });
});
