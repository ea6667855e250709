import { expect, test } from 'vitest';
import { sample } from '../runtime/media/samples.test-support.ts';
import { colleagueToken } from './support/colleague.ts';
import { talkToModel } from './support/talk-to-model.ts';
import { testModelServer } from './support/test-model-server.ts';

test('an agent finds, views and hears the media of its chat; another agent and a member get none of it', async () => {
  const { runtime, page, model, say, runsAre } = await talkToModel('messages');
  const listener = await testModelServer({ models: ['gpt-4o-audio-preview'] });
  await runtime.call('accounts.add', { provider: 'compatible', baseUrl: listener.baseUrl, apiKey: listener.key });
  await expect
    .poll(async () => (await page.call('models.list')).some(({ id, available }) => available && id.includes('audio')))
    .toBe(true);
  const pia = await page.call('people.save', { name: 'Pia' });
  const member = await runtime.connect({ token: colleagueToken(runtime, pia.id) });
  await member.subscribe('chats');
  const upload = async (name: string) =>
    (await page.call('files.upload', { name: `hush-${name}`, dataBase64: sample(name).toString('base64') })).id;
  const [picture, sound, film] = [await upload('picture.png'), await upload('sound.wav'), await upload('film.mp4')];
  const uses = (name: string, args: object) => ({ tool: 'tools.call', args: { name, args } });
  const reaching = [
    uses('media.search', { query: 'hush' }),
    uses('media.view', { fileId: `media:${picture}#xywh=percent:0,0,50,50` }),
    uses('media.listen', { fileId: sound, question: 'What is it?' }),
    uses('media.look', { fileId: film }),
  ];
  const results = () => model.requests.at(-1)?.results.map(({ text }) => text);

  listener.reply('A steady tone.');
  model.reply(reaching, 'Seen and heard.');
  await say('Look', { attachments: [picture, sound, film].map((fileId) => ({ fileId })) });
  await runsAre('done');
  expect(results()).toEqual(
    ['"count":3', '(the referenced region), 24×16 px', 'A steady tone.', 'Watching videos needs the desktop app'].map(
      (part) => expect.stringContaining(part),
    ),
  );
  expect(model.requests.at(-1)?.raw.match(/"type":"image"/g)).toHaveLength(2);
  expect(listener.requests[0]?.raw).toContain(sample('sound.wav').toString('base64'));

  const theo = await page.call('agents.create', { name: 'Theo' });
  const other = await page.call('chats.create', { title: 'Other', agentIds: [theo.id], people: [pia.id] });
  await member.subscribe(`chat:${other.id}`);
  model.reply(reaching, 'Nothing.');
  await page.call('messages.send', { conversationId: other.id, body: '@Theo look' });
  await expect
    .poll(results)
    .toEqual(
      ['"count":0', 'I can only view', 'I can only listen to', 'I can only watch'].map((part) =>
        expect.stringContaining(part),
      ),
    );
  expect(JSON.stringify(results())).not.toContain('hush');

  await expect(member.call('media.list')).rejects.toMatchObject({ code: 'forbidden' });
  await expect(member.call('media.thumb', { fileId: picture })).rejects.toMatchObject({ code: 'forbidden' });
  await expect(member.call('files.read', { id: picture })).rejects.toMatchObject({ code: 'not_found' });
  expect(member.heard('media.upserted')).toEqual([]);
  expect(page.heard('media.upserted')).not.toEqual([]);
  expect(runtime.problems()).toEqual([]);
});
