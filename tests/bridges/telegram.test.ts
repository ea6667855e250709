import { expect, onTestFinished, test } from 'vitest';
import { FakeTelegram, refusal } from '../../fakes/fake-telegram.ts';
import { filesHolding } from '../support/folder-files.ts';
import { talk } from '../turns/talk.ts';

const dana = { id: 7001, first_name: 'Dana' };

async function bridgedChat() {
  const telegram = new FakeTelegram();
  onTestFinished(() => telegram.close());
  const env = { TAMSEL_TELEGRAM_API: await telegram.listen(), OSTREL_FAKE_PACE_MS: '20' };
  const company = await talk({ env });
  const { runtime, chatId } = company;
  const given = { conversationId: chatId, externalChatId: String(dana.id), botToken: ` ${telegram.token} ` };
  return { ...company, telegram, env, connect: () => runtime.call('bridges.connectTelegram', given) };
}

test('a chat and its Telegram chat say the same, line by line, over a lost poll and a crash', async () => {
  const { runtime, telegram, env, connect, say, runsAre, chatId } = await bridgedChat();
  telegram.faults.getMe = ['lost', refusal(401, `Unauthorized: ${telegram.token}`)];
  await expect(connect()).rejects.toThrow('Telegram is not reachable.');
  await expect(connect()).rejects.toThrow('Telegram rejected the bot token.');
  await connect();
  const status = () => runtime.call('bridges.list', { conversationId: chatId }).then(([bridge]) => bridge?.status);
  await expect.poll(status).toBe('connected');

  await say('From the app');
  await runsAre('done');
  telegram.faults.getUpdates = ['lost'];
  telegram.writes(dana, 'From the phone');
  await runsAre('done', 'done');
  await expect.poll(() => telegram.sent.length).toBe(3);

  await runtime.stop('SIGKILL');
  telegram.writes(dana, 'While it was off');
  const again = await talk({ data: runtime.data, env });
  await again.runsAre('done', 'done', 'done');
  await expect.poll(() => telegram.sent.length).toBe(4);

  const said = (await again.lines()).filter(({ kind }) => kind === 'text');
  const answers = said.filter(({ authorKind }) => authorKind === 'agent').map(({ body }) => body);
  expect(said.filter(({ authorKind }) => authorKind !== 'agent').map(({ authorId, body }) => [authorId, body])).toEqual(
    [
      ['human', 'From the app'],
      ['human', 'From the phone'],
      ['human', 'While it was off'],
    ],
  );
  expect(answers).toHaveLength(3);
  expect(telegram.textsTo(dana.id)).toEqual(['CEO: From the app', ...answers.map((body) => `Manager: ${body}`)]);

  await again.runtime.stop();
  expect(filesHolding(runtime.data, 'telegram token check failed')).not.toEqual([]);
  expect(filesHolding(runtime.data, telegram.token.split(':')[1]!)).toEqual([]);
});

test('an agent connects its chat with a token that somebody typed, and then nobody can read it', async () => {
  const { runtime, telegram, say, runsAre, lines } = await bridgedChat();
  const ask = () => say(`[[tool:telegram.connect {"botToken":"${telegram.token}"}]]`);
  await ask();
  await runsAre('done');
  telegram.writes(dana, 'hi');
  await ask();
  const requests = () => runtime.call('security.requests');
  await expect
    .poll(requests)
    .toMatchObject([{ summary: expect.stringMatching(/^The Telegram account Dana .* as you$/) }]);
  await runtime.call('security.answer', { id: (await requests())[0]?.id, answer: 'once' });
  await runsAre('done', 'done');
  const said = JSON.stringify(await lines());
  expect(said).toContain('Nobody wrote to the bot yet');
  expect(said).toContain("Connected to the private chat of Dana; their messages count as the person's.");

  // What is typed on the phone is kept like what is typed in the app.
  const key = `ghp_${'a1B2'.repeat(9)}`;
  telegram.writes(dana, `Token for CI: ${key}`);
  await runsAre('done', 'done', 'done');
  expect((await lines()).find(({ meta }) => meta.via === 'bridge')?.body).toBe(
    'Token for CI: secret://sec_token-for-ci',
  );
  await runtime.stop();
  expect([filesHolding(runtime.data, telegram.token.split(':')[1]!), filesHolding(runtime.data, key)]).toEqual([
    [],
    [],
  ]);
  expect(runtime.problems()).toEqual([]);
});
