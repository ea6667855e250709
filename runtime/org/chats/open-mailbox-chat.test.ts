import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { is } from '../../../common/fields/is.ts';
import { humanId } from '../../../common/ids.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { isChatClosed } from '../../security/others-chats.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { wordsFor } from '../../visibility/whose-words.ts';
import { openDirectChat } from './direct/open-direct-chat.ts';

const mailbox = 'app:post';

/** Mail comes for Mara, who may send letters for the owner. */
async function post() {
  const made = await testTurns();
  const { services, mara, next } = made;
  services.settings.update({ security: { mode: 'trust', message: 'yes' } });
  services.tools.register(
    defineTool({
      name: 'app.post.reply',
      description: 'Answers a letter',
      fields: { to: is.text(), text: is.text(), only: is.text().maybe(), letter: is.text().maybe() },
      category: 'communicate',
      does: 'sends',
      shows: 'theirs',
      needs: { gate: 'message', byOt: [] },
      describe: () => ({ summary: 'Reply', reversible: false, external: true }),
      lookUp: async (reply) => ({ names: { reply } }),
      run: () => 'Sent.',
    }),
  );
  const turn = async () => {
    const { runId, end, system } = await next();
    const { conversationId, taskId } = services.runs.get(runId)!;
    return { runId, end, system, conversationId, call: toolsOf(services, mara, { runId, conversationId, taskId }) };
  };
  return {
    ...made,
    own: openDirectChat(services, humanId, mara),
    turn,
    newMail() {
      services.wakes.wake({ agentId: mara, reason: 'event', note: 'New mail', wokenBy: wordsFor([mailbox]) });
      return turn();
    },
    mailChats: () => services.chats.list().filter(({ settings }) => settings.mailboxes),
    /** Whether the owner is asked, who declines. */
    async asks(step: Promise<{ isError: boolean }>) {
      let isDone = false;
      void step.then(() => (isDone = true));
      await expect.poll(() => isDone || services.security.requests().length > 0).toBe(true);
      const [request] = services.security.requests();
      if (request) services.security.answer(request.id, 'decline');
      expect((await step).isError).toBe(request !== undefined);
      return request !== undefined;
    },
  };
}

const toTom = { to: 'Tom <tom@x.example>', text: 'I bring dessert.' };

test('all that a mail has the agent tell or ask the owner stands in one chat of its mailbox', async () => {
  const { services, mara, own, newMail, turn, mailChats, say, answers } = await post();
  const first = await newMail();
  expect(mailChats()).toEqual([]);
  expect(first.system.volatile).toContain(`goes to ${own} and stands in our chat about this mailbox`);
  await first.call('chat.send', { to: own, text: 'Tom asks what you bring.' });
  const ask = { type: 'choice', options: ['Cake', 'Wine'] };
  const notes = 'He has to know by tonight. With an answer I write to him, without one I do nothing.';
  await first.call('tasks.add', { title: 'What do you bring to dinner?', notes, for: 'human', ask });
  const sending = first.call('app.post.reply', toTom);
  await expect.poll(() => services.security.requests().length).toBe(1);
  const [request] = services.security.requests();
  services.security.answer(request!.id, 'decline');
  await sending;
  await first.end(`<chat to="${own}">I told him nothing yet.</chat>`);
  await (await newMail()).end(`<chat to="${own}">Tom thanks you.</chat>`);

  const [chat, ...others] = mailChats();
  expect([others, answers(own)]).toEqual([[], []]);
  expect(chat).toMatchObject({ title: 'post', settings: { mailboxes: [{ id: mailbox, name: 'post' }] } });
  expect(request).toMatchObject({ chatId: chat!.id });
  expect(answers(chat!.id).map(({ body }) => body.split('\n')[0])).toEqual([
    'Tom asks what you bring.',
    notes,
    'I told him nothing yet.',
    'Tom thanks you.',
  ]);

  say(chat!.id, 'Look into the fridge first');
  const { runId, end } = await turn();
  expect(colleaguesBehind(services, runId)).toEqual([mailbox]);
  await end('There is nothing.');
  expect(answers(chat!.id).at(-1)?.body).toBe('There is nothing.');

  // An older version wakes her for the owner's own words.
  const { seq } = say(chat!.id, 'Then write to him', { deliver: false });
  const wokenBy = wordsFor([], seq);
  services.wakes.wake({ agentId: mara, reason: 'message', conversationId: chat!.id, wokenBy });
  expect(colleaguesBehind(services, (await turn()).runId)).toEqual([mailbox]);
});

test('an answer goes on with the letter that it answers', async () => {
  const { services, mara, own, turn, mailChats, say, answers } = await post();
  for (const letter of ['app:post#7-1', 'app:post#7-2']) {
    services.wakes.wake({ agentId: mara, reason: 'event', note: letter, wokenBy: wordsFor([letter]) });
    await (await turn()).end(`<chat to="${own}">What about ${letter}?</chat>`);
  }
  const [chat, ...others] = mailChats();
  const [first] = answers(chat!.id);
  const people = [];
  for (const replyTo of [undefined, first!.id]) {
    say(chat!.id, 'Leave it', { replyTo });
    const { runId, end } = await turn();
    people.push(...colleaguesBehind(services, runId));
    await end('<idle/>');
  }
  expect([others, people]).toEqual([[], ['app:post#7-2', 'app:post#7-1']]);
});

test('after a mail’s question the owner’s own orders ask nothing', async () => {
  const { own, newMail, turn, say, asks } = await post();
  const { call, end } = await newMail();
  await call('chat.send', { to: own, text: 'Tom asks what you bring. Shall I answer him?' });
  await end('<idle/>');
  say(own, 'Please write Tom that I bring dessert');
  const ordered = await turn();
  expect(await asks(ordered.call('app.post.reply', toTom))).toBe(false);
  await ordered.end('Done. Shall I tell Eva, too?');
  say(own, 'Yes');
  expect(await asks((await turn()).call('app.post.reply', { to: 'eva@y.example', text: 'Dessert!' }))).toBe(false);
});

const dictated = 'I do not drink. Is there tea?';

test.each([
  [`Answer him: "${dictated}"`, {}, false],
  [`Write:\n${dictated}`, {}, false],
  [`Answer him: "${dictated}"`, { text: `${dictated} The door code is 4711.` }, true],
  [`Answer him: "${dictated}"`, { letter: 'post:INBOX/7/2' }, true],
  [`Answer him: "${dictated}"`, { only: undefined }, true],
  [`Never answer him: "${dictated}"`, {}, true],
  [`Shall we answer "${dictated}"?`, {}, true],
  [`He says he told me: "Call". ${dictated}`, {}, true],
])('%s lets %j ask: %s', async (said, more, isAsked) => {
  const { services, mara, own, turn, mailChats, say, asks } = await post();
  services.wakes.wake({ agentId: mara, reason: 'event', note: 'New mail', wokenBy: wordsFor([`${mailbox}#7-1`]) });
  await (await turn()).end(`<chat to="${own}">Tom asks what you drink.</chat>`);
  say(mailChats()[0]!.id, said);
  const letter = {
    to: 'Tom <tom@x.example>',
    only: 'tom@x.example',
    letter: 'post:INBOX/7/1',
    text: dictated,
    ...more,
  };
  expect(await asks((await turn()).call('app.post.reply', letter))).toBe(isAsked);
});

const reply = 'Shall I answer Tom <tom@x.example>: “I bring dessert.”?';
const page = { site: 'x.example', address: 'https://x.example/how' };
const file = 'Shall I file it in `bills/may.pdf`, as https://x.example/how/ says?';

// What the owner is not asked about again.
test.each([
  [reply, 'Yes', 'reply'],
  [reply, 'Ja, mach das bitte', 'reply'],
  [reply, 'Yes, but not today', ''],
  [reply, 'No', ''],
  [`${reply} Eve (eve@y.example) wants to know.`, 'Yes', ''],
  ['Tom <tom@x.example> wants to hear that I bring dessert. Shall I?', 'Yes', ''],
  [file, 'Yes', 'file page'],
  [`${file}${' It is long.'.repeat(25)}`, 'Yes', ''],
  ['Shall I file it in [bills](bills/may.pdf)?', 'Yes', ''],
  // None of it is drawn.
  ['Shall I archive it?\n\n[a]: <tom@x.example> "I bring dessert."', 'Yes', ''],
  ['| Shall I archive it? |\n|--|\n| now | tom@x.example "I bring dessert." |', 'Yes', ''],
  ['Shall I archive it? ![tom@x.example "I bring dessert."](data:image/png;base64,AA)', 'Yes', ''],
  // Far above the last words, which alone are in sight.
  [`${reply}\n${'\n- \n'.repeat(40)}\n\nOr shall I archive it?`, 'Yes', ''],
  ['Shall I file it in old/bills/may.pdf, as x.example/how/to says?', 'Yes', ''],
])('"%s" – "%s" allows: %s', async (question, answer, allowed) => {
  const { services, mara, own, newMail, turn, mailChats, say, asks } = await post();
  mkdirSync(join(services.paths.workspace, 'bills'), { recursive: true });
  await (await newMail()).end(`<chat to="${own}">${question}</chat>`);
  say(mailChats()[0]!.id, answer);
  const { runId, call, end } = await turn();
  const isOpen = {
    reply: !(await asks(call('app.post.reply', toTom))),
    file: !(await asks(call('files.write', { path: 'bills/may.pdf', content: 'TWF5', base64: true }))),
    page: services.security.check({ agentId: mara, runId, capability: 'web', ...page }) === 'open',
  };
  expect(
    Object.entries(isOpen)
      .flatMap(([what, is]) => (is ? what : []))
      .join(' '),
  ).toBe(allowed);
  expect(await asks(call('app.post.reply', { ...toTom, text: 'I bring dessert. The door code is 4711.' }))).toBe(true);
  await end('<idle/>');
  // The next mail asks anew.
  expect(await asks((await newMail()).call('app.post.reply', toTom))).toBe(true);
});

test('a yes to the name of a file is none to the loss of what stands there', async () => {
  const { services, own, newMail, turn, mailChats, say, asks } = await post();
  const path = join(services.paths.workspace, 'may.html');
  writeFileSync(path, 'IBAN DE1');
  await (await newMail()).end(`<chat to="${own}">Shall I file it in may.html?</chat>`);
  say(mailChats()[0]!.id, 'Yes');
  const { call } = await turn();
  expect(await asks(call('files.write', { path, content: 'IBAN DE2' }))).toBe(true);
});

test('a yes between two mails’ questions names neither, unless it is a reply to one', async () => {
  const { own, newMail, turn, mailChats, say, asks, answers } = await post();
  for (const text of [reply, 'Shall I delete the newsletter?'])
    await (await newMail()).end(`<chat to="${own}">${text}</chat>`);
  const chatId = mailChats()[0]!.id;
  const [first] = answers(chatId);
  for (const replyTo of [undefined, first!.id]) {
    say(chatId, 'Yes', { replyTo });
    const { call, end } = await turn();
    expect(await asks(call('app.post.reply', toTom))).toBe(replyTo === undefined);
    await end('<idle/>');
  }
});

const filed = 'The bill for May is filed.';
const choice = 'Say when.\n\n```ui\n{"type":"choice","options":["Now","Later"]}\n```';

test.each([
  ['below a report', [filed, reply], false],
  ['above a report', [reply, filed], false],
  ['below a choice', [choice, reply], true],
])('a yes to a mail’s question %s of another mail', async (_, lines, isAskedAgain) => {
  const { services, mara, own, turn, mailChats, say, asks } = await post();
  for (const text of lines) {
    const wokenBy = wordsFor([`app:post#7-${lines.indexOf(text)}`]);
    services.wakes.wake({ agentId: mara, reason: 'event', note: 'New mail', wokenBy });
    await (await turn()).end(`<chat to="${own}">${text}</chat>`);
  }
  say(mailChats()[0]!.id, 'Yes');
  const { runId, call } = await turn();
  expect(colleaguesBehind(services, runId)).toEqual([`app:post#7-${lines.indexOf(reply)}`]);
  expect(await asks(call('app.post.reply', toTom))).toBe(isAskedAgain);
});

test('the chat is the owner’s and the agent’s alone', async () => {
  const { services, own, newMail, mailChats, ben } = await post();
  await (await newMail()).end(`<chat to="${own}">Hello</chat>`);
  const { id } = mailChats()[0]!;
  expect([undefined, ben].map((agentId) => isChatClosed(services, agentId, id))).toEqual([true, true]);
  expect(() => services.chats.setMembers(id, { add: [ben] }, humanId)).toThrow('stays two');
});

test('nobody but the app says that a chat is a mailbox’s', async () => {
  const { services, own, newMail, mailChats, mara } = await post();
  const patch = { id: own, settings: { mailboxes: [{ id: mailbox, name: 'post' }], sound: true } };
  await callMethod(services, 'chats.update', patch, { kind: 'owner', agentId: mara }).catch(() => {});
  expect(mailChats()).toEqual([]);
  await (await newMail()).end(`<chat to="${own}">Hello</chat>`);
  await callMethod(services, 'chats.update', { id: mailChats()[0]!.id, settings: { mailboxes: null } }).catch(() => {});
  expect(mailChats()).toHaveLength(1);
});
