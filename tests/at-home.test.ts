import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { toneWav } from '../runtime/media/audio/audio.test-support.ts';
import { sample } from '../runtime/media/samples.test-support.ts';
import { companionOn, isLook } from './support/play-companion.ts';
import { connectScriptedModel } from './support/scripted-company.ts';
import { talkToModel } from './support/talk-to-model.ts';
import { tempFolder } from './support/temp-folder.ts';
import { testModelServer } from './support/test-model-server.ts';

/** Stands in all that the agent is told, and in all that it writes. */
const secret = /zanzibar/i;

function keepIt(input: string): string {
  const from = [Number(/\[(\d+)\][^\n]*zanzibar/i.exec(input)?.[1])];
  const note = {
    n: 0,
    from,
    folder: 'company',
    kind: 'fact',
    title: 'Zanzibar',
    text: 'The person moves to Zanzibar.',
  };
  return JSON.stringify({ keep: [{ ...note, instead: '' }] });
}

test('a paid model in the cloud gets no word of an agent whose model is at home, whatever it does', async () => {
  const { runtime, page, model, agentId, say, runsAre, lines } = await talkToModel('chat', {
    env: companionOn,
    server: { keys: [], models: ['home-model'] },
  });
  const cloud = await testModelServer({ models: ['gpt-5', 'gpt-4o-transcribe'] });
  // The account of a service on the web counts as away at any address.
  await connectScriptedModel(runtime, cloud, 'openai');
  const [home] = (await runtime.call('models.list')).filter(({ model: name }) => name === 'home-model');
  await runtime.call('models.setPolicy', { agentId, policy: { pin: home?.id } });
  model.respond = ({ raw, input }) => {
    if (!isLook(raw)) return 'Zanzibar it is.';
    // It also looks for agents that work elsewhere.
    return secret.test(input) ? keepIt(input) : '{}';
  };
  cloud.respond = ({ raw }) => (isLook(raw) ? '{}' : 'Fine.');
  const attach = async (bytes: Buffer, name: string) => {
    const path = join(tempFolder(), name);
    writeFileSync(path, bytes);
    return { attachments: [{ fileId: (await runtime.call('files.uploadPath', { path })).id }] };
  };

  await say('I move to Zanzibar.');
  await runsAre('done');
  await say('Is this Zanzibar?', await attach(sample('picture.jpg'), 'zanzibar.jpg'));
  await runsAre('done', 'done');
  await say('', await attach(toneWav(), 'zanzibar.wav'));
  await expect.poll(async () => (await lines()).some(({ meta }) => meta.dictation?.elsewhere)).toBe(true);
  await runsAre('done', 'done', 'done');
  await runtime.call('tasks.create', {
    title: 'Book the flight to Zanzibar',
    to: agentId,
  });
  await runsAre('done', 'done', 'done', 'done');
  const notes = await runtime.call('knowledge.search', { text: 'Zanzibar' });
  expect(notes.map(({ id }) => id)).toContain('company:at-home:zanzibar.md');

  // An agent that works in the cloud finds the company's notes, and none of these.
  const [away] = (await runtime.call('models.list')).filter(({ model: name }) => name === 'gpt-5');
  const cleo = await runtime.call('agents.create', { name: 'Cleo', role: 'Travels' });
  await runtime.call('models.setPolicy', { agentId: cleo.id, policy: { pin: away?.id } });
  const looksUp = [
    { tool: 'memory.browse', args: { folder: 'company' } },
    { tool: 'knowledge.find', args: { query: 'person moves' } },
    { tool: 'tasks.list', args: { who: 'all' } },
    { tool: 'tasks.list', args: { search: 'book the flight' } },
    { tool: 'tasks.add', args: { title: 'Book the flight', for: 'me', quest: 'none' } },
    { tool: 'agents.log', args: { agentId } },
    { tool: 'files.read', args: { path: join(runtime.data, 'agents', agentId, 'last-run.md') } },
  ];
  cloud.respond = ({ raw }) => (isLook(raw) ? '{}' : (looksUp.shift() ?? 'I do not know.'));
  const room = await page.call('chats.create', { title: 'Trips', agentIds: [cleo.id] });
  await page.call('messages.send', { conversationId: room.id, body: 'Where do I move to?' });
  await expect.poll(async () => (await lines(room.id)).some(({ body }) => body === 'I do not know.')).toBe(true);

  model.intercept = () => ({ status: 503 });
  await say('When do I leave for Zanzibar?');
  await expect.poll(async () => (await lines()).some(({ meta }) => meta.status?.details?.offer)).toBe(true);
  const heard = cloud.traffic.filter(({ path, raw }) => secret.test(raw) || path.includes('/audio/'));
  expect(heard.map(({ path, raw }) => `${path} ${raw.slice(0, 200)}`)).toEqual([]);
}, 180_000);
