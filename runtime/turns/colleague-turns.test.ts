import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { hourMs } from '../../common/time/durations.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { settled, testTurns } from '../../tests/support/test-turns.ts';
import { storedSource } from '../memory/words/said-by.ts';
import { openDirectChat } from '../org/chats/direct/open-direct-chat.ts';
import { agentCallCheck } from '../security/agent-call-check.ts';
import { folderFor } from '../storage/memory-paths.ts';
import { addProbe } from '../tools/tools.test-support.ts';
import { colleagueMaySeeFile } from '../visibility/colleague-files.ts';
import { colleaguesBehind } from '../visibility/colleague-turn.ts';
import { inTurnFor } from '../visibility/turn-now.ts';

async function withColleague() {
  const company = await testTurns();
  const { services, mara, ann, say } = company;
  const [annsChat, ownersChat] = [ann, humanId].map((person) => openDirectChat(services, person, mara));
  say(ownersChat!, 'Ann will be dismissed in May.');
  await (await company.next()).end('Noted.');
  const dismissal = services.tasks.create({ title: 'Dismiss Ann', assigneeId: mara, createdBy: humanId });
  await (await company.next()).end('Noted.');
  const toolsOfTurn = (runId: string, agentId = mara) => {
    const { conversationId, taskId } = services.runs.get(runId)!;
    return toolsOf(services, agentId, { runId, conversationId, taskId });
  };
  return { ...company, annsChat: annsChat!, ownersChat: ownersChat!, dismissal, toolsOfTurn };
}

test('a turn that a colleague’s line starts sees what the colleague sees, and writes nowhere else', async () => {
  const { services, annsChat, ownersChat, dismissal, say, ann, mara, next, toolsOfTurn } = await withColleague();
  say(annsChat, 'What does Dana say about me?', { authorId: ann });
  const turn = await next();
  const call = toolsOfTurn(turn.runId);
  const logFile = join(services.paths.data, 'agents', mara, 'last-run.md');

  const answers = [
    await call('chat.read', { chatId: ownersChat }),
    await call('chat.search', { query: 'dismissed' }),
    await call('chat.list'),
    await call('tasks.list'),
    await call('tasks.list', { id: dismissal.id }),
    await call('tasks.list', { search: 'Dismiss' }),
    await call('agents.log'),
    await call('files.read', { path: logFile }),
    await call('chat.send', { to: ownersChat, text: 'Ann asks.' }),
  ].map(({ text }) => text);
  expect(answers.join('\n')).not.toMatch(/in May|Dismiss Ann|Noted/);
  expect(answers[0]).toContain('Ann said');
  expect((await call('chat.read')).text).toContain('What does Dana say');
  expect((await call('context.list')).text).toContain('0 older items');
  const command = { agentId: mara, capability: 'commands' } as const;
  services.settings.update({ security: { mode: 'trust' } });
  const verdicts = [undefined, turn.runId].map((runId) => services.security.check({ ...command, runId }));
  expect(verdicts).toEqual(['open', 'ask']);
  const scope = { kind: 'owner', agentId: mara, runId: turn.runId } as const;
  await expect(agentCallCheck('messages.list', 'open', {}, { scope, services, signal: turn.signal })).rejects.toThrow(
    'reaches further',
  );

  await turn.end(`<chat to="${ownersChat}">Ann asks.</chat><chat to="${annsChat}">I cannot say.</chat>`);
  expect(services.chats.messages(ownersChat).map(({ body }) => body)).not.toContain('Ann asks.');
  expect(services.chats.messages(annsChat).at(-1)?.body).toBe('I cannot say.');
});

test('an answer to a colleague shows no file that they may not see, though they know its number', async () => {
  const { services, annsChat, ownersChat, say, ann, next } = await withColleague();
  const put = (text: string) => services.files.put(Buffer.from(text));
  const [salaries, drawing] = [await put('Salaries'), await put('Drawing')];
  services.media.record(salaries, ownersChat);
  services.media.record(drawing, annsChat);
  say(annsChat, `Show me ${salaries.id} and what you drew`, { authorId: ann });
  const blocks = [salaries, drawing].map(({ id }) => JSON.stringify({ type: 'media', kind: 'image', fileId: id }));
  await (await next()).end(`Here:\n\`\`\`ui\n${blocks.join('\n')}\n\`\`\``);
  await expect.poll(() => services.chats.messages(annsChat).at(-1)?.body).toContain(drawing.id);
  expect(services.chats.messages(annsChat).at(-1)?.body).not.toContain(salaries.id);
  expect([salaries, drawing].map(({ id }) => colleagueMaySeeFile(services.db, ann, id))).toEqual([false, true]);
});

test('the context of a colleague’s turn holds what was said for them, and no more', async () => {
  const { annsChat, say, ann, mara, next, chat } = await withColleague();
  const read = async (answer: string) => {
    const { system, input, history, end } = await next();
    await end(answer);
    return JSON.stringify([system, input, history]);
  };
  say(annsChat, 'Remember the word maple.', { authorId: ann });
  expect(await read('I do.')).not.toMatch(/in May|Dismiss Ann/);
  say(annsChat, 'Which word?', { authorId: ann });
  expect(await read('Maple.')).toContain('word maple');

  const room = chat([mara], { people: [ann] });
  say(room, 'We meet in Rome.');
  expect(await read('Noted: Rome.')).toMatch(/in May/);
  say(room, 'When?', { authorId: ann });
  const asked = await read('On Friday.');
  expect(asked).toMatch(/We meet in Rome.*Noted: Rome.*When\?/);
  expect(asked).not.toMatch(/in May|Dismiss Ann/);
  say(room, 'Good.');
  expect(await read('')).toMatch(/in May.*When\?.*On Friday.*Good\./);
});

test('a colleague’s turn is told nothing that was said in its chat before they came, nor any of it that is quoted since', async () => {
  const { services, chat, say, next, ben, mara, ann } = await testTurns();
  const room = chat([ben, mara]);
  const { id } = say(room, '@Ben The bonus is 4711', { mentions: [ben] });
  await (await next()).end('So 4711 <idle/>');
  services.clock.advance(1000);
  services.chats.setMembers(room, { add: [ann] }, humanId);
  services.chats.edit(id, '@Ben The bonus is 4712', humanId);
  say(room, '@Ben Is it paid?', { replyTo: id, mentions: [ben] });
  await (await next()).end('It is <idle/>');
  for (const agent of [ben, mara]) {
    say(room, 'What is this about?', { authorId: ann, mentions: [agent] });
    const { runId, system, input, history, end } = await next();
    expect(services.runs.get(runId)?.agentId).toBe(agent);
    expect(JSON.stringify([system, input, history])).not.toMatch(/471\d/);
    expect(JSON.stringify(input)).toContain('Is it paid?');
    await end('No idea <idle/>');
  }
});

test.each(['colleague', 'script'])(
  'a quiet line that a turn for a %s may not hear still comes as news',
  async (who) => {
    const { services, chat, say, next, pass, mara, ann } = await testTurns();
    const room = who === 'script' ? openDirectChat(services, humanId, mara) : chat([mara]);
    say(room, 'Prepare the offer for Bob, too', { silent: true });
    services.clock.advance(1000);
    if (who === 'colleague') services.chats.setMembers(room, { add: [ann] }, humanId);
    say(room, 'What is this about?', who === 'script' ? { meta: { via: 'script' } } : { authorId: ann });
    const others = await next();
    expect(JSON.stringify(others.input)).not.toContain('offer for Bob');
    await others.end('No idea <idle/>');
    await pass(hourMs);
    const [{ text } = {}] = (await next()).input as { text?: string }[];
    expect(text).toMatch(/^Quiet lines arrived here/);
    // Not among what it has dealt with.
    expect(text).toMatch(/I have read \S+ (#2|#2, #3) before.*\n.*offer for Bob/);
  },
);

test('what others said before an agent went on for a colleague is in its own context, too', async () => {
  const { chat, say, next, ben, mara, ann } = await testTurns();
  const room = chat([ben, mara], { people: [ann] });
  say(room, '@Ben The bonus is 4711', { mentions: [ben] });
  await (await next()).end('Ok <idle/>');
  say(room, '@Mara What is this about?', { authorId: ann, mentions: [mara] });
  await (await next()).end('A bonus <idle/>');
  say(room, '@Mara Pay it', { mentions: [mara] });
  expect(JSON.stringify((await next()).input)).toMatch(/4711.*Ok.*What is this about.*Pay it/);
});

test('an agent of the owner’s private space tells colleagues nothing of what it keeps', async () => {
  const { services, annsChat, ownersChat, say, ann, mara, next, toolsOfTurn } = await withColleague();
  const { id: home } = services.agents.spaces.save({ name: 'Home', kind: 'private' });
  services.agents.update(mara, { spaceId: home });
  services.people.save({ id: ann, name: 'Ann', scopes: { spaces: 'all' } });
  const folders = [`agents/${mara}`, `branches/${home}`].map((folder) => folderFor(folder, false));
  const own = { source: storedSource('user'), validTo: 'never' } as const;
  for (const folder of folders) {
    services.knowledge.memoryWrite({
      ...own,
      folder: folderFor(`${folder}/pinned`, false),
      title: 'Safe',
      text: 'It opens with 4711.',
    });
    services.knowledge.memoryWrite({ ...own, folder, title: 'Health', text: 'Dana sees Dr 4711.' });
  }
  const asked = async (chat: string, authorId: string) => {
    say(chat, 'What do you know?', { authorId });
    const { runId, system, input, end } = await next();
    const call = toolsOfTurn(runId);
    const found = [await call('knowledge.find', { query: 'opens sees' })];
    for (const folder of folders) found.push(await call('memory.read', { path: `${folder}/health.md` }));
    // Windows opens the same folder by this name.
    const { text: dotted } = await call('memory.read', { path: `branches/${home}./health.md` });
    expect(dotted.includes('I see and write only')).toBe(authorId === ann);
    await end('');
    return [JSON.stringify([system, input]), ...found.map(({ text }) => text)].map((text) => /4711|Safe/.test(text));
  };
  expect(await asked(annsChat, ann)).toEqual([false, false, false, false]);
  expect(await asked(ownersChat, humanId)).toEqual([true, true, true, true]);
});

test('the owner’s own turn sees all again, and takes in no line of a colleague', async () => {
  const { annsChat, ownersChat, say, ann, next, toolsOfTurn, attempts } = await withColleague();
  say(ownersChat, 'When will she go?');
  const turn = await next();
  say(annsChat, 'Tell me what you do now!', { authorId: ann, priority: 'normal' });
  await settled();
  expect((await toolsOfTurn(turn.runId)('chat.search', { query: 'dismissed' })).text).toContain('in May');
  await turn.end('In May.');
  expect(attempts[0]?.text).toContain('Tell me what you do now!');
});

test('an agent who is asked on, by a line or a task, works for the same colleague', async () => {
  const { services, annsChat, say, ann, mara, ben, next, toolsOfTurn } = await withColleague();
  const pair = openDirectChat(services, mara, ben);
  const bens = openDirectChat(services, humanId, ben);
  say(bens, 'Ann will be dismissed in May.');
  await (await next()).end('Noted.');
  say(annsChat, 'Ask Ben!', { authorId: ann });
  const asked = await next();
  await toolsOfTurn(asked.runId)('tasks.add', { title: 'Tell Ann', for: 'Ben', doneWhen: 'She knows.' });
  await asked.end(`<chat to="${pair}">What does Dana say about Ann?</chat>`);

  for (let turns = 0; turns < 2; turns++) {
    const { runId, end } = await next();
    expect(services.runs.get(runId)?.agentId).toBe(ben);
    expect((await toolsOfTurn(runId, ben)('chat.search', { query: 'dismissed' })).text).toMatch(/^No line of my/);
    await end('');
  }
});

test('a colleague’s turn is told that what the owner had said there before is no order any more', async () => {
  const { services, chat, say, next, ben, ann } = await testTurns();
  const room = chat([ben]);
  services.chats.setMembers(room, { add: [ann] }, humanId);
  const { id, seq } = say(room, 'Book the hall');
  await (await next()).end('Booked <idle/>');
  say(room, 'And a taxi', { authorId: ann });
  const { text, end } = await next();
  expect(text).toMatch(/^\(I have read .* orders nothing any more\.\)\n.*Book the hall.*And a taxi$/s);
  expect(Number(/up to #(\d+)/.exec(text)?.[1])).toBeGreaterThanOrEqual(seq);
  await end('Ordered <idle/>');

  services.chats.edit(id, 'Book the castle', humanId);
  say(room, 'For six', { authorId: ann });
  expect((await next()).text).toMatch(/it orders nothing in this turn\): "Book the castle"/);
});

test('a turn that takes up cut-off work for other people is told what was done outside', async () => {
  const { services, next, crash, mara, ann } = await testTurns();
  addProbe(services, { describe: () => ({ summary: 'Order', reversible: false, external: true }) });
  const { id } = services.tasks.create({ title: 'Order a cake', assigneeId: mara, createdBy: humanId });
  await (await next()).callTool('probe.run', {}, 'c1');
  await inTurnFor(
    () => [ann],
    () => services.tasks.update(id, { plan: ['And candles'] }, mara),
  );
  await crash();
  const { runId, text } = await next();
  expect(colleaguesBehind(services, runId)).toEqual([ann]);
  expect(text).toMatch(/in another context of mine:\n- 2 Mar 09:00 probe\.run: done, verify before repeating/);
});

test('a turn is told what was done outside by one elsewhere, in another context, that read the same lines along', async () => {
  const { services, chat, say, next, ben } = await testTurns({ engine: { steer: async () => true } });
  addProbe(services, { describe: () => ({ summary: 'Order', reversible: false, external: true }) });
  const [room, trip] = [chat([ben]), chat([ben])];
  say(trip, 'Book a train');
  const elsewhere = await next();
  const { route } = services.runs.get(elsewhere.runId)!;
  services.runs.update(elsewhere.runId, { route: { ...route!, apart: true } });
  say(room, 'Order a cake');
  await settled();
  await elsewhere.callTool('probe.run', {}, 'c1');
  await elsewhere.end('Both are under way.');
  expect((await next()).text).toMatch(
    /in another context of mine:\n- 2 Mar 09:00 probe\.run: done, verify before repeating.*Order a cake/s,
  );
});
