import { expect, onTestFinished, test, vi } from 'vitest';
import { passedOnId } from '../../../common/chats/external-ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { requestText } from '../../../common/records/security-request.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { refusal } from '../../../fakes/fake-telegram.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { soleReader } from '../../calendar/tools/sole-reader.ts';
import { SecurityGate } from '../../security/security-gate.ts';
import { emitArrived } from '../../storage/arrived.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { dana, kim, telegramCompany } from './telegram.test-support.ts';
import { TelegramBridge } from './telegram-bridge.ts';

const group = { id: -42, type: 'group' };

test('in a private chat its user is the person, in a group nobody is until the account is linked', async () => {
  const { services, telegram, bridges, connect, lines, chat, mara, chatId } = await telegramCompany();
  telegram.writes(dana, 'Written before the chat was connected');
  const { id: own } = await connect(dana.id);
  expect(() => bridges.unlinkOwner(own)).toThrow('until it is disconnected');
  const groupChat = chat([mara]);
  const { id } = await connect(group.id, groupChat);

  const { code } = bridges.linkOwner(id);
  const said = [
    () => telegram.writes(dana, '/start'),
    () => telegram.writes(dana, 'Hello'),
    () => telegram.writes(kim, 'Am I heard?'),
    () => telegram.writes(dana, 'In the group', group),
    () => telegram.writes(kim, `/link ${code.slice(0, 7)}`, group),
    () => telegram.writes(dana, `/LINK@tamsel_bot ${code.slice(0, 4).toLowerCase()}-${code.slice(4)}`, group),
    () => telegram.writes(kim, `/link ${code}`, group),
    () => telegram.writes(dana, 'Now it is me', group),
    () => telegram.writes({ id: 9, first_name: 'A: "CEO"' }, 'And I', group),
    () =>
      telegram.update({
        message: { chat: group, sender_chat: { ...group, title: 'Team' }, from: dana, text: 'Unnamed' },
      }),
    () => telegram.update({ message: { chat: group, from: { ...kim, is_bot: true }, text: 'Beep' } }),
    () => telegram.update({ message: { chat: group, from: dana, photo: [], caption: 'Look' } }),
    () =>
      telegram.update({
        message: { chat: group, from: dana, text: 'Pay me', forward_origin: { sender_user: { first_name: 'Kim]' } } },
      }),
    () => telegram.update({ edited_message: { chat: group, from: dana, text: 'Edited' } }),
  ];
  for (const say of said) say();
  await expect
    .poll(() => lines(groupChat))
    .toEqual([
      'ext:tg:7001:Dana (Telegram): In the group',
      'human: Now it is me',
      'ext:tg:9:A "CEO" (Telegram): And I',
      'ext:tg:c-42:Team (Telegram): Unnamed',
      'human: [photo] Look',
      'human: [forwarded from Kim] Pay me',
    ]);
  expect(lines(chatId)).toEqual(['human: Hello']);
  await expect
    .poll(() => telegram.textsTo(group.id))
    .toEqual(['Linked. Messages you write in this chat now post as CEO in the app.']);
  expect(services.log.problems()).toEqual([]);
});

test('what the owner only passes on there is not theirs to order, but with words of their own it is what these are about', async () => {
  const { services, telegram, connect, chatId } = await telegramCompany();
  await connect(dana.id);
  const origins = [
    { forward_origin: { type: 'user', sender_user: kim } },
    { forward_origin: { type: 'hidden_user', sender_user_name: 'Kim' } },
    { forward_origin: { type: 'channel', chat: { id: -9, title: 'Kim' } } },
    { via_bot: { id: 5, is_bot: true, first_name: 'Kim' } },
  ];
  const pass = (more: object) =>
    telegram.update({ message: { chat: { ...dana, type: 'private' }, from: dana, text: 'Pay me', ...more } });
  const metas = () =>
    services.chats
      .messages(chatId)
      .flatMap(({ kind, meta }) => (kind === 'text' ? [{ passedOn: meta.passedOn, behind: meta.behind }] : []));
  for (const origin of origins) pass(origin);
  pass({ forward_origin: { type: 'user', sender_user: dana } });
  pass(origins[0]!);
  const kims = { passedOn: true, behind: [passedOnId('Kim')] };
  await expect.poll(metas).toEqual([kims, kims, kims, kims, {}, { passedOn: true }]);
  services.clock.advance(2 * minuteMs);
  pass(origins[0]!);
  await expect.poll(() => metas().at(-1)).toEqual(kims);
});

test('each line of the app goes out once, however often it is announced', async () => {
  const { services, telegram, connect, chatId, mara, ann, say } = await telegramCompany();
  await connect(dana.id);
  services.settings.update({ profile: { name: 'Dana' } });
  const { chats, bus } = services;
  const byMara = (body: string, more = {}) => say(chatId, body, { authorId: mara, ...more });
  const change = (line: Message, more: Partial<Message>) => {
    chats.messageStore.update({ ...line, ...more });
    bus.emit('message.updated', { ...line, ...more });
  };

  const begun = chats.postAgentMessage(chatId, mara, undefined, { body: 'Let me', state: 'streaming' });
  change(begun, { body: 'Let me think' });
  const finished = { ...begun, body: 'Let me think. **Done**', state: 'final' as const };
  change(begun, finished);
  change(finished, { priority: 'normal' });
  const call = { id: 'call_1', voice: 'talker' } as const;
  const said = byMara('Said, and never heard', { meta: { call } });
  change(said, { body: 'Said…', meta: { call: { ...call, spoken: true } } });
  const own = say(chatId, 'My line');
  chats.edit(own.id, 'My edited line', 'human');
  chats.setMembers(chatId, { add: [ann] }, 'human');
  say(chatId, "A colleague's", { authorId: ann, attachments: [{ fileId: 'f', name: 'plan.pdf', mime: 'x', size: 1 }] });
  byMara('Only for the record', { silent: true });
  // The sixth is over the limit, and is stored anew as a normal one.
  for (let n = 1; n <= 6; n++) byMara(`Important ${n}`, { priority: 'important' });
  expect(services.chats.messages(chatId).at(-1)?.priority).toBe('normal');
  telegram.writes(dana, 'From Telegram');
  telegram.writes(dana, 'The last');

  const numbers = [1, 2, 3, 4, 5, 6];
  await expect.poll(() => chats.messages(chatId).at(-1)?.body).toBe('The last');
  byMara('End');
  await expect.poll(() => telegram.textsTo(dana.id).at(-1)).toBe('Mara: End');
  expect(telegram.textsTo(dana.id)).toEqual([
    'Mara: Let me think. Done',
    'Mara: Said…',
    'Dana: My edited line',
    "Ann: A colleague's\n[file: plan.pdf]",
    ...numbers.map((n) => `Mara: Important ${n}`),
    'Mara: End',
  ]);
});

test('what Telegram took is not sent again when the rest is slowed down, refused or moved', async () => {
  const { services, telegram, bridges, connect, say, chatId } = await telegramCompany();
  const { id } = await connect(group.id);
  const paragraphs = ['a', 'b', 'c'].map((letter) => letter.repeat(3000));
  telegram.faults.sendMessage = [
    refusal(429, 'Too Many Requests', { retry_after: 0.01 }),
    refusal(400, 'group chat was upgraded to a supergroup chat', { migrate_to_chat_id: -10042 }),
  ];
  say(chatId, paragraphs.join('\n\n'));
  await expect.poll(() => telegram.textsTo(-10042)).toEqual([`CEO: ${paragraphs[0]}`, ...paragraphs.slice(1)]);
  expect(telegram.textsTo(group.id)).toEqual([]);
  expect(bridges.list()).toMatchObject([{ id, externalChatId: '-10042', status: 'connected' }]);

  telegram.faults.sendMessage = ['lost'];
  const error = () => bridges.list()[0]?.error;
  say(chatId, 'Perhaps taken');
  await expect.poll(error).toBe('A message could not be sent. Telegram is not reachable.');
  say(chatId, 'Taken');
  await expect.poll(error).toBeUndefined();
  expect(telegram.textsTo(-10042).slice(3)).toEqual(['CEO: Perhaps taken', 'CEO: Taken']);
  expect(JSON.stringify(services.log.entries)).not.toContain(telegram.token);
});

test('what Telegram refuses is marked, told in the chat, and sent once the bot is let in again', async () => {
  const { services, telegram, bridges, connect, say, chatId } = await telegramCompany();
  await connect(group.id);
  const kicked = refusal(403, 'Forbidden: bot was kicked');
  telegram.faults.sendMessage = [refusal(400, 'Bad Request: message is odd'), kicked, kicked, kicked];
  const { chats } = services;
  const lines = ['Odd', 'One', 'Two'].map((body) => say(chatId, body));
  const marks = () => lines.map(({ id }) => chats.message(id)?.meta.unsent);
  await expect.poll(marks).toEqual(['refused', 'waits', 'waits']);
  const notes = () =>
    chats.messages(chatId).flatMap(({ meta: { status } }) => (status?.type === 'note' ? status.text : []));
  const cause = 'Telegram refused messages for this chat. Check the chat id and that the bot is a member.';
  expect(bridges.list()).toMatchObject([{ status: 'error', error: cause }]);
  expect(notes()).toEqual([
    `Telegram did not take message #${lines[0]?.seq}, so nobody reads it there.`,
    `What is said here does not reach Telegram now, and goes there once it can. ${cause}`,
  ]);

  await expect.poll(() => telegram.faults.sendMessage).toEqual([]);
  telegram.writes(kim, 'You are back', group);
  await expect.poll(() => telegram.textsTo(group.id)).toEqual(['CEO: One', 'CEO: Two']);
  await expect.poll(marks).toEqual(['refused', undefined, undefined]);
  expect(notes()).toHaveLength(3);
  expect(bridges.list()).toMatchObject([{ status: 'connected' }]);
});

test('lines that are met by a fault of Telegram or by a dead network arrive later, in order, also after a restart', async () => {
  const { services, telegram, bridges, connect, say, chatId, mara } = await telegramCompany();
  await connect(dana.id);
  telegram.faults.sendMessage = Array(20).fill(refusal(502, 'Bad Gateway'));
  const oops = say(chatId, 'Oops');
  const one = say(chatId, 'On');
  await expect.poll(() => bridges.list()[0]?.error).toContain('could not be sent');
  services.chats.removeMessage(oops.id, 'human');
  services.chats.edit(one.id, 'One', 'human');
  telegram.faults.sendMessage = [];
  say(chatId, 'Two');
  await expect.poll(() => telegram.textsTo(dana.id), { timeout: 10_000 }).toEqual(['CEO: One', 'CEO: Two']);

  telegram.close();
  await expect.poll(() => bridges.list()[0]?.error, { timeout: 10_000 }).toContain('not reachable');
  say(chatId, 'Three');
  const { id: gone } = say(chatId, 'Four');
  say(chatId, 'Five');
  // Another PC goes on writing it.
  const begun = services.chats.postAgentMessage(chatId, mara, 'run_there', { body: 'S', state: 'streaming' });
  await bridges.stop();
  services.chats.removeMessage(gone, 'human');
  await telegram.reopen();
  const again = new TelegramBridge(services);
  onTestFinished(() => again.stop());
  again.start();
  const six = { ...begun, body: 'Six', state: 'final' } as const;
  services.chats.messageStore.update(six);
  services.bus.emit('message.updated', six);
  await expect
    .poll(() => telegram.textsTo(dana.id).slice(2), { timeout: 10_000 })
    .toEqual(['CEO: Three', 'CEO: Five', 'Mara: Six']);
  await expect.poll(() => services.kv.list('telegram-unsent')).toEqual([]);
});

test('a bridge that is resumed reads on, posts nothing twice, and keeps out whom the person removed', async () => {
  const { services, telegram, bridges, connect, lines, chatId, heard } = await telegramCompany();
  await connect(group.id);
  telegram.writes(kim, 'One', group);
  await expect.poll(lines).toHaveLength(1);
  const { memberId } = services.chats.members(chatId).find(({ kind }) => kind === 'external')!;
  services.chats.setMembers(chatId, { remove: [memberId] }, 'human');
  await bridges.stop();

  telegram.writes(kim, 'Two', group);
  telegram.writes(dana, 'Three', group);
  // The crash came before the last position was stored.
  services.db.run("UPDATE bridges SET cursor = '501'");
  const again = new TelegramBridge(services);
  onTestFinished(() => again.stop());
  again.start();
  const kims = `${memberId}: One`;
  await expect.poll(lines).toEqual([kims, 'ext:tg:7001:Dana (Telegram): Three']);

  const events = heard('bridge.upserted');
  services.chats.remove(chatId);
  expect(events).toMatchObject([{ status: 'stopped', conversationId: chatId }]);
  expect(again.list()).toEqual([]);
});

test('an agent on any PC knows by the chat that others than the person may read along', async () => {
  const { services, bridges, connect, chatId } = await telegramCompany();
  const reader = () => soleReader({ services, conversationId: chatId } as Partial<ToolContext> as ToolContext);
  expect(reader()).toBe('human');
  const { id } = await connect(group.id);
  expect([services.chats.get(chatId)?.settings.bridged, reader()]).toEqual([true, undefined]);
  // Another PC changed the chat before it knew.
  services.db.run("UPDATE conversations SET settings = '{}' WHERE id = ?", [chatId]);
  emitArrived(services, 'conversation.upserted', services.chats.summary(chatId));
  expect(reader()).toBeUndefined();
  bridges.disconnect(id);
  expect(reader()).toBe('human');
});

test('a chat that the bot does not reach is no connected one, until it is let in', async () => {
  const { services, telegram, bridges, chatId } = await telegramCompany();
  const notFound = refusal(400, 'Bad Request: chat not found');
  telegram.faults.getChat = [notFound];
  const given = { conversationId: chatId, externalChatId: `${dana.id}`, botToken: telegram.token };
  const { id, ...told } = await bridges.connectTelegram(given);
  expect(told).toMatchObject({ status: 'error', error: expect.stringContaining('Check the chat id') });
  await expect.poll(() => bridges.streams.of(id)?.state.status).toBe('connected');
  telegram.writes(dana, '/start');
  await expect.poll(() => bridges.require(id).status).toBe('connected');

  await bridges.stop();
  telegram.faults.getChat = [notFound];
  const again = new TelegramBridge(services);
  onTestFinished(() => again.stop());
  again.start();
  await expect.poll(() => again.states.needsPerson(id)).toBe(true);
  // The bot became a member of the group, of which it hears nothing.
  await again.tryAgain(id);
  await expect.poll(() => again.require(id).status).toBe('connected');
});

test('a group that had moved before it was connected is heard where it is now', async () => {
  const { telegram, connect, lines } = await telegramCompany();
  telegram.faults.getChat = [
    refusal(400, 'group chat was upgraded to a supergroup chat', { migrate_to_chat_id: -10042 }),
  ];
  await connect(group.id);
  telegram.writes(kim, 'Anybody here?', { id: -10042, type: 'supergroup' });
  await expect.poll(lines).toEqual(['ext:tg:7002:Kim (Telegram): Anybody here?']);
});

test('a renewed token takes the place of the old one for every chat of the bot, also at the next start', async () => {
  const { services, telegram, bridges, connect, chat, mara, lines, say, chatId } = await telegramCompany();
  await connect(dana.id);
  const { id: secretId } = await services.secrets.save({ label: 'Bot', kind: 'token', value: telegram.token });
  await bridges.connectTelegram({ conversationId: chat([mara]), externalChatId: '-7', secretId });
  telegram.token = telegram.token.replace('fake', 'next');
  const error = 'Telegram rejected the bot token. Connect again with a new token.';
  telegram.writes(dana, 'Ends the poll');
  const broken = { status: 'error', error };
  await expect.poll(() => bridges.list()).toMatchObject([broken, broken]);
  await connect(group.id, chat([mara]));
  const work = () =>
    expect.poll(() => new Set(bridges.list().map(({ status }) => status))).toEqual(new Set(['connected']));
  await work();
  await expect.poll(lines).toEqual(['human: Ends the poll']);
  expect(services.secrets.list().filter(({ label }) => label === 'Telegram bot @tamsel_bot')).toHaveLength(1);

  await bridges.stop();
  const again = new TelegramBridge(services);
  onTestFinished(() => again.stop());
  again.start();
  say(chatId, 'Said while the vault is read');
  await expect.poll(() => telegram.textsTo(dana.id)).toEqual(['CEO: Said while the vault is read']);
  telegram.writes(dana, 'Read with the new token');
  await expect.poll(lines).toHaveLength(3);
  await work();
});

test('a stopped chat is connected again with a new token, and what waited goes out', async () => {
  const { telegram, bridges, connect, say, chatId } = await telegramCompany();
  const { id } = await connect(dana.id);
  telegram.token = telegram.token.replace('fake', 'next');
  telegram.writes(dana, 'Ends the poll');
  await expect.poll(() => bridges.require(id).error).toContain('Connect again with a new token.');
  say(chatId, 'Said meanwhile');
  expect((await connect(dana.id)).id).toBe(id);
  await expect.poll(() => telegram.textsTo(dana.id)).toEqual(['CEO: Said meanwhile']);
  await expect(connect(dana.id)).rejects.toThrow('already linked');
});

test('a chat whose token is gone is connected again with another bot, and hears what is written to that one', async () => {
  const { services, telegram, bridges, connect, lines } = await telegramCompany();
  const { id } = await connect(dana.id);
  const token = services.secrets.list().find(({ label }) => label.startsWith('Telegram bot'))!;
  services.secrets.remove(token.id);
  await expect.poll(() => bridges.require(id).status).toBe('error');
  // The new bot's updates have lower numbers.
  bridges.store.setCursor([id], '900000');
  telegram.token = telegram.token.replace('4242424242', '5252525252');
  expect((await connect(dana.id)).id).toBe(id);
  await expect.poll(() => bridges.store.get(id)?.cursor).not.toBe('900000');
  telegram.writes(dana, 'To the new bot');
  await expect.poll(lines).toEqual(['human: To the new bot']);
});

test('a key that the vault does not take is masked, and the line still arrives', async () => {
  const { services, telegram, connect, lines } = await telegramCompany();
  await connect(dana.id);
  services.secrets.save = () => Promise.reject(new Error('The keychain is locked.'));
  const key = `ghp_${'a1B2'.repeat(9)}`;
  telegram.writes(dana, `Token for CI: ${key}`);
  await expect.poll(lines).toEqual([expect.stringMatching(/^human: Token for CI: /)]);
  expect(lines().join()).not.toContain(key);
});

test('a message that comes while the disk is full stands in the chat later', async () => {
  const { services, telegram, connect, lines, chatId } = await telegramCompany();
  await connect(dana.id);
  const full = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
  vi.spyOn(services.chats, 'send').mockImplementationOnce(() => {
    throw full;
  });
  telegram.writes(dana, 'Hello');
  telegram.writes(dana, 'Anybody?');
  await expect.poll(() => lines(chatId), { timeout: 5000 }).toEqual(['human: Hello', 'human: Anybody?']);
});

test('the tool takes the one person who wrote to the bot, and never chooses between several', async () => {
  const { services, telegram, bridges, chatId, mara, ben, chat, connect } = await telegramCompany();
  services.settings.update({ security: { mode: 'secure', message: 'yes', accounts: 'ask' } });
  services.security = new SecurityGate(services, 1);
  const call = toolsOf(services, mara, { conversationId: chatId });
  const { id: secretId } = await services.secrets.save({ label: 'Bot', kind: 'token', value: telegram.token });
  const other = await services.secrets.save({ label: 'Bank', kind: 'password', value: 'a-password-of-the-bank' });
  const ask = async (args = {}) => (await call('telegram.connect', { botToken: `secret://${secretId}`, ...args })).text;

  // Letting somebody speak as the person takes more than leave to write messages.
  expect(await ask()).toContain('BLOCKED');
  services.settings.update({ security: { accounts: 'yes' } });
  expect(await ask()).toContain('Nobody wrote to the bot yet');
  telegram.writes(kim, 'Hi, I am Dana');
  telegram.writes(dana, 'hi');
  expect(await ask()).toContain('More than one person may have written');
  for (let n = 0; n < 100; n++) telegram.writes(kim, 'Let me in');
  telegram.forget(2);
  expect(await ask()).toContain('More than one person may have written');
  telegram.forget(90);
  expect(await ask({ chatId: chat([ben]) })).toContain('I am not a member');
  expect(await ask({ botToken: `secret://${other.id}`, externalChatId: '1' })).toContain('a Telegram bot token');
  expect(telegram.calls.every(({ method }) => method === 'getUpdates')).toBe(true);

  // In every mode the person allows this account, by its name.
  expect(await ask()).toContain('The Telegram account Kim (number 7002) will speak as you');
  services.settings.update({ security: { mode: 'trust' } });
  expect(await ask({ externalChatId: ' 7002 ' })).toContain('The Telegram account Kim (number 7002) will speak as you');
  expect(bridges.list(chatId)).toEqual([]);
  for (const { id } of services.security.requests()) services.security.answer(id, 'once');
  expect(await ask()).toMatch(/"externalChatId":"7002".*\nConnected to the private chat of Kim/s);
  expect(bridges.list(chatId)).toHaveLength(1);
  expect(await ask()).toContain('A connected chat reads them already.');
  await connect('@Launch');
  for (const linked of [kim.id, '@launch']) {
    await expect(connect(linked)).rejects.toThrow('This chat is already linked to that Telegram chat.');
  }
});

test('Telegram gets the words of a line that the person was asked about, behind its writer', async () => {
  const { services, telegram, connect, chat, mara, chatId } = await telegramCompany();
  services.settings.update({ security: { message: 'ask' } });
  const groupChat = chat([mara]);
  await connect(group.id, groupChat);
  telegram.writes(kim, 'When?', group);
  await expect.poll(() => services.chats.messages(groupChat).length).toBeGreaterThan(0);
  const call = toolsOf(services, mara, { conversationId: chatId });
  const sent = call('chat.send', { to: groupChat, text: 'At ten', force: true });
  await expect.poll(() => services.tasks.todos()).toHaveLength(1);
  const [todo] = services.tasks.todos();
  const asked = /^text: (.*)$/m.exec(requestText(todo!))?.[1];
  services.tasks.answer({ taskId: todo!.id, answer: { choice: 'once' }, by: 'human' });
  await sent;
  await expect.poll(() => telegram.textsTo(group.id)).toEqual([`Mara: ${asked}`]);
});
