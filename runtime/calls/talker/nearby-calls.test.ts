import { expect, test } from 'vitest';
import type { Account } from '../../../common/records/account.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { boundRecording } from '../../media/hearing/bound-recording.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { callsOn } from '../log/calls.test-support.ts';

const near = 'compatible:llama';

/** Ben's chat, with a model on this PC and one far away. `spokenTo`: what the voice's model is asked next. */
async function nearAndFar() {
  const listed = ({ id }: Account) => [{ model: id, name: id, efforts: [] }];
  const company = await testTurns({ engine: { listModels: async (account) => listed(account) } });
  const { services, ben, ida, chat, attempts } = company;
  callsOn(services);
  for (const { id } of services.accounts.list()) services.accounts.update(id, { enabled: false });
  const save = (id: string, baseUrl: string) =>
    services.accounts.save(anAccount({ id, label: id, provider: 'compatible', auth: 'none', baseUrl }));
  save('llama', 'http://127.0.0.1:9/v1');
  save('cloud', 'https://cloud.example/v1');
  await services.catalog.refresh({ force: true });
  const chatId = chat([ben, ida]);
  return {
    ...company,
    chatId,
    async spokenTo() {
      const speech = { source: 'endpoint', live: true };
      const { callId } = await callMethod(services, 'calls.start', { conversationId: chatId });
      await callMethod(services, 'messages.send', { conversationId: chatId, body: 'Hello?', speech });
      await settled();
      const asked = attempts.find(({ system }) => system.stable.startsWith('I am the live voice'));
      await callMethod(services, 'calls.end', { callId });
      await settled();
      attempts.length = 0;
      return asked;
    },
  };
}

test('a voice far away reads nothing that was said to a model nearby alone', async () => {
  const { services, say, next, chatId, spokenTo } = await nearAndFar();
  say(chatId, 'My PIN is 12', { model: near });
  await (await next()).end('Your PIN is noted.');
  services.chats.update(chatId, { settings: { models: undefined, modelHints: undefined } }, 'human');
  say(chatId, 'Lunch?', { silent: true });
  const asked = await spokenTo();
  expect(asked?.model).toBe('cloud');
  expect(asked?.system.stable).toContain('Lunch?');
  expect(asked?.system.stable).not.toContain('PIN');
});

test('an agent whose work stays nearby speaks by no model far away', async () => {
  const { services, spokenTo, chatId, chat, ann } = await nearAndFar();
  services.accounts.save(anAccount({ id: 'plan', provider: 'codex', auth: 'cli', home: '/none', planVoice: true }));
  const auto = async () => (await callMethod(services, 'calls.engines', { conversationId: chatId })).auto;
  expect(await auto()).toBe('codex-live');
  services.settings.update({ routing: { work: near } });
  expect(await auto()).toBe('talker');
  expect((await spokenTo())?.model).toBe('llama');
  // Neither does anybody else hear what is said there, or among people.
  const file = await services.files.put(Buffer.from('Hello?'), 'said.wav');
  const isNearby = (id?: string) => boundRecording(services, file.id, { chatId: id }).nearby;
  expect([undefined, chatId, chat([], { people: [ann] })].map(isNearby)).toEqual([true, true, true]);
});
