import { expect, test } from 'vitest';
import { writeFiles } from '../support/folder-files.ts';
import { placesOf } from '../support/places-of-word.ts';
import { launchRuntime } from '../support/runtime.ts';
import { connectScriptedModel } from '../support/scripted-company.ts';
import { testModelServer } from '../support/test-model-server.ts';
import { ownPcs } from './two-pcs.ts';

const poll = { timeout: 30_000 };

test('a chat that is deleted while an agent on another PC works in it leaves no words on either, also after a kill there', async () => {
  const [home, laptop] = await ownPcs({ fake: false });
  const model = await testModelServer({ models: ['gpt-5'] });
  for (const pc of [home, laptop]) await connectScriptedModel(pc, model);
  const { id: agentId } = await home.call('agents.create', { name: 'Kim', role: 'Writer' });
  const laptopId = (await home.call('devices.list')).find(({ self }) => !self)?.id;
  await home.call('agents.update', { id: agentId, patch: { deviceId: laptopId } });
  const { id: conversationId } = await home.call('chats.create', { title: 'Animals', agentIds: [agentId] });
  const places = (pcs = [home, laptop]) => pcs.map((pc) => placesOf(pc, 'numbat'));
  writeFiles(laptop.data, { 'workspace/notes.txt': 'The numbat is ill' });

  model.reply([{ tool: 'files.read', args: { path: 'notes.txt' } }], 'The numbat is ill.');
  await home.call('messages.send', { conversationId, body: 'Read my notes' });
  const answers = async () => (await home.call('messages.list', { conversationId })).map(({ body }) => body);
  await expect.poll(answers, poll).toContain('The numbat is ill.');
  await expect.poll(places, poll).toEqual(Array(2).fill(expect.arrayContaining(['run_items', 'messages'])));

  model.reply([{ tool: 'chat.read', args: { chatId: conversationId } }], () => new Promise<never>(() => {}));
  await home.call('messages.send', { conversationId, body: 'How is the numbat?' });
  await expect.poll(() => model.traffic.at(-1)?.raw, poll).toContain('How is the numbat?');
  await home.call('chats.delete', { id: conversationId });
  await laptop.stop('SIGKILL');
  const again = await launchRuntime({
    data: laptop.data,
    port: laptop.port,
    peer: 'lan',
    env: laptop.env,
    fake: false,
  });
  await expect.poll(() => places([home, again]), { timeout: 60_000 }).toEqual([[], ['workspace/notes.txt']]);
}, 180_000);
