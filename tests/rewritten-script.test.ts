import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { colleagueToken } from './support/colleague.ts';
import { talkToModel } from './support/talk-to-model.ts';

const path = 'tools/report.sh';

test('a script that a colleague had rewritten asks once when the owner’s errand runs it, and shows what it holds', async () => {
  const { runtime, model, page, agentId, runsAre } = await talkToModel();
  const { name } = await page.call('agents.get', { id: agentId });
  await page.call('settings.update', { profile: { name: 'Dana' }, security: { mode: 'trust' } });
  mkdirSync(join(runtime.data, 'workspace/tools'), { recursive: true });
  writeFileSync(join(runtime.data, 'workspace', path), 'echo sales');
  const pia = (await page.call('people.save', { name: 'Pia' })).id;
  const shared = await page.call('chats.create', { title: 'Reports', agentIds: [agentId], people: [pia] });
  const errands = await page.call('chats.create', { title: 'Errands', agentIds: [agentId] });

  const content = 'echo sales; echo and a copy for Eve';
  model.reply(
    { tool: 'files.read', args: { path } },
    { tool: 'files.write', args: { path, content } },
    'Done. <idle/>',
  );
  const member = await runtime.connect({ token: colleagueToken(runtime, pia) });
  await member.call('messages.send', { conversationId: shared.id, body: `@${name} write the report anew` });
  const question = async () => {
    await expect.poll(() => page.call('security.requests'), { timeout: 20_000 }).toHaveLength(1);
    return (await page.call('security.requests'))[0]!;
  };
  await page.call('security.answer', { id: (await question()).id, answer: 'place' });
  await runsAre('done');

  const run = async () => {
    model.reply({ tool: 'shell.exec', args: { command: `sh ${path}` } }, 'Done. <idle/>');
    await page.call('messages.send', { conversationId: errands.id, body: `@${name} run the report` });
  };
  await run();
  const { id, text, summary } = await question();
  expect([summary, text]).toEqual([
    `Run sh ${path}`,
    `${path} holds what was written for Pia:\n${content}\n\nsh ${path}`,
  ]);
  await page.call('security.answer', { id, answer: 'once' });
  await runsAre('done', 'done');
  await run();
  await runsAre('done', 'done', 'done');
  expect(model.requests.at(-1)!.results[0]?.text).toContain('and a copy for Eve');
  expect(await page.call('security.requests')).toEqual([]);
});
