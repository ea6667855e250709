import { expect, test } from 'vitest';
import { sample } from '../../runtime/media/samples.test-support.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { testMediaProvider } from '../support/test-media-provider.ts';
import { openPage } from './browser.ts';

const use = (name: string, args: object) => ({ tool: 'tools.call', args: { name, args } });

test('an agent makes a picture and speech, which are booked once and open in the chat, and then its portrait', async () => {
  const [{ runtime, model, agentId, chatId, say, runsAre }, provider] = await Promise.all([
    talkToModel(),
    testMediaProvider(),
  ]);
  for (const name of ['fal', 'elevenlabs']) {
    await runtime.call('accounts.add', { provider: name, baseUrl: provider.baseUrl, apiKey: provider.key });
  }
  const ready = async () =>
    (await runtime.call('abilities.status')).flatMap(({ id, state }) => (state === 'ready' ? id : []));
  await expect.poll(ready).toEqual(expect.arrayContaining(['make-images', 'speak']));

  let made: { fileId: string; ui: string }[] = [];
  model.reply(
    [use('media.image', { prompt: 'A red fox' }), use('media.speak', { text: 'Here is your fox.' })],
    ({ results }) => {
      made = results.map(({ text }) => JSON.parse(text));
      return made.map(({ ui }) => ui).join('\n\n');
    },
  );
  await say('Draw a fox and say something about it.');
  await runsAre('done');

  const booked = runtime.withData((db) => db.all<{ ref: string }>("SELECT ref FROM spend WHERE ref LIKE 'media:%'"));
  expect(booked.map(({ ref }) => ref).sort()).toEqual(made.map(({ fileId }) => `media:${fileId}`).sort());
  expect(provider.posts).toHaveLength(2);
  const speech = await fetch(`${runtime.url}/files/${made[1]?.fileId}?token=${runtime.token}`);
  expect(Buffer.from(await speech.arrayBuffer())).toEqual(sample('sound.mp3'));

  const page = await openPage(runtime, { route: `/chat/${chatId}` });
  await expect
    .poll(() => page.evaluate(() => [...document.images].map(({ naturalWidth }) => naturalWidth)))
    .toContain(48);
  await expect
    .poll(() => page.locator('audio').evaluate((audio: HTMLAudioElement) => audio.play().then(() => audio.duration)))
    .toBeGreaterThan(0.9);

  model.reply(
    use('media.image', { prompt: 'Me' }),
    ({ results }) => use('agents.update', { avatar: { fileId: JSON.parse(results[0]!.text).fileId } }),
    'Done.',
  );
  await runtime.call('agents.newPortrait', { id: agentId });
  const avatar = async () => (await runtime.call('agents.list')).find(({ id }) => id === agentId)?.avatar;
  await expect.poll(avatar).toMatchObject({ kind: 'image', value: made[0]?.fileId });
  expect(runtime.problems()).toEqual([]);
});
