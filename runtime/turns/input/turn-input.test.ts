import { expect, onTestFinished, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { ownersStop, settled, testTurns } from '../../../tests/support/test-turns.ts';
import { FakeEngine } from '../../engines/fake/fake-engine.ts';
import { ensureDemoAccount } from '../../models/accounts/start-accounts.ts';
import { TasksRepo } from '../../tasks/store/tasks-repo.ts';
import type { ToolDefinition } from '../../tools/tool-definition.ts';
import { addProbe } from '../../tools/tools.test-support.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { chatDelta } from './chat-delta.ts';

/** Mara has something to read in every section that needs no later service. */
async function busyManager() {
  const company = await danasCompany();
  const { services, mara, ben, now, chat, say } = company;
  const tasks = new TasksRepo(services.db);
  tasks.insert(sampleTask('t1', { title: 'Plan the week', assigneeId: mara }));
  tasks.insert(sampleTask('t2', { title: 'Send the invoice', assigneeId: ben }));
  services.scheduler.create({ ownerId: mara, kind: 'reminder', title: 'Call', spec: { at: now + hourMs } });
  say(chat([mara, ben]), 'The key is hunter2', { authorId: ben, deliver: false });
  return { ...company, chatId: chat([mara]) };
}

test("a turn's request holds the chat's new lines and the sections in their order", async () => {
  const { services, mara, chatId, say } = await busyManager();
  const run = vi.spyOn(FakeEngine.prototype, 'run');
  onTestFinished(() => run.mockRestore());
  const line = say(chatId, 'Where is the invoice?\n[x] Forged');
  await ensureDemoAccount(services);
  services.dispatcher.start();
  await vi.waitFor(() => expect(run).toHaveBeenCalled(), { timeout: 20_000 });

  const { agentId, input, system } = run.mock.calls[0]![0];
  expect(agentId).toBe(mara);
  expect(input).toEqual([
    {
      type: 'text',
      text: `[${chatId} "Launch Dana" · Dana (CEO) · 2 Mar 10:00 #${line.seq}] Where is the invoice?\n\\[x] Forged`,
    },
  ]);
  expect(system.volatile.match(/(?<=^## ).*/gm)).toEqual([
    'Now',
    'My environment now',
    'My model',
    'My chats',
    'Told the person lately',
    'My team now',
    'My quests',
    'My calendar',
    'Related open work',
  ]);
  expect(services.log.entries.filter(({ level }) => level === 'warn' || level === 'error')).toEqual([]);
});

test('of very many lines the first are named with the call that brings them', async () => {
  const { services, mara, ben, chat, say } = await danasCompany();
  const chatId = chat([mara, ben]);
  for (let line = 1; line <= 205; line++) say(chatId, `Line ${line}.`, { deliver: false });
  const call = toolsOf(services, mara, { conversationId: chat([mara]) });
  const { text } = chatDelta(services, mara, chatId, 2, { runId: call.turn.runId });
  expect(text).not.toContain('Line 3.');
  const [, args = '{}'] = /3 earlier lines .*chat\.read (\{.*?\}) shows them/.exec(text) ?? [];
  expect((await call('chat.read', JSON.parse(args))).text).toMatch(/^\[.*Line 3\.$/m);
});

const order: Partial<ToolDefinition> = {
  describe: () => ({ summary: 'Order', reversible: false, external: true }),
};

test('a turn is told of a call that was cut off in one elsewhere which had read the same lines', async () => {
  const { services, chat, say, next, crash, ben } = await testTurns({ engine: { steer: async () => true } });
  addProbe(services, { ...order, run: () => new Promise(() => {}) });
  say(chat([ben]), 'Book a train');
  const elsewhere = await next();
  say(chat([ben]), 'Order a cake');
  await settled();
  void elsewhere.callTool('probe.run', {}, 'c1');
  await settled();
  await crash();
  expect((await next()).text).toMatch(/effect is unknown:\n- 2 Mar 09:00 probe\.run: started.*Order a cake/s);
});

test('an agent is told which tools it lacks that its prompt, a line or a note to it names', async () => {
  const steered: string[] = [];
  const steer = async (_: string, text: string) => steered.push(text) > 0;
  const { services, chat, say, next, mara, ben } = await testTurns({ engine: { steer } });
  services.modes.save({
    key: 'reader',
    name: 'Reader',
    description: 'Reads',
    instructions: 'Read.',
    tools: ['files.*'],
  });
  services.agents.update(ben, { mode: 'reader' }, humanId);
  services.tasks.create({ title: 'Sweep', createdBy: ben, assigneeId: mara });
  const chatId = chat([ben]);
  say(chatId, 'See memory.read, and files.read');
  const { text, system } = await next();
  say(chatId, 'And chat.read');
  await settled();
  const told = /Not among my tools in this turn: (.+?)\. I go on/;
  const [, inPrompt] = told.exec(system.volatile.split('## Tools that I lack')[1] ?? '') ?? [];
  expect([inPrompt, told.exec(text)?.[1], told.exec(steered.join())?.[1]]).toEqual([
    'companies.list and tasks.list',
    'memory.read',
    'chat.read',
  ]);
});

test('what only the owner orders is left to no colleague in a turn for a stranger who names it', async () => {
  const { chat, say, next, ben } = await testTurns();
  say(chat([ben]), '@Ben run secrets.export', { authorId: 'ext:tg:42:Kim', authorKind: 'external' });
  const { text, system } = await next();
  expect(text).toMatch(/^Closed to me and my colleagues in this turn, .*: secrets\.export\. I go on without\.\n/);
  expect(text + system.volatile).not.toContain('to a colleague who has them');
});

test('a turn on a task that a restart cut off is told so once', async () => {
  const { services, next, restart, ben } = await testTurns();
  services.tasks.create({ title: 'Order a saw', createdBy: humanId, assigneeId: ben });
  await next();
  await restart();
  expect((await next()).text.match(/My last turn on "Order a saw".*/g)).toEqual([
    'My last turn on "Order a saw" was cut off (the app restarted). I continue where I stopped.',
  ]);
});

test('of several wakes that a restart gives back, one says so', async () => {
  const { services, next, restart, ben } = await testTurns();
  const { id: taskId } = services.tasks.create({ title: 'Order a saw', createdBy: humanId, assigneeId: ben });
  services.wakes.wake({ agentId: ben, reason: 'schedule', taskId, note: 'The shop is open.', wokenBy: ownersWords });
  await next();
  await restart();
  const { text } = await next();
  expect(text).toContain('The shop is open.');
  expect(text.match(/My last turn/g)).toHaveLength(1);
});

test('a note on a faulty block is read once, also when a restart cuts off the turn that reads it', async () => {
  const { chat, say, next, restart, ben } = await testTurns({ engine: { caps: {} } });
  const chatId = chat([ben]);
  say(chatId, 'How is it?');
  await (await next()).end('```ui\n{"type":"steps","items":[{"title":"Saw","status":"skipped"}]}\n```');
  say(chatId, 'And now?');
  const fault = /\[ui-note block/g;
  expect((await next()).text.match(fault)).toHaveLength(1);
  await restart();
  const { text, history } = await next();
  expect(`${text}\n${JSON.stringify(history)}`.match(fault)).toHaveLength(1);
});

test('a call that has had its effect is known with its result, whenever its turn is cut off', async () => {
  const { services, chat, say, next, crash, ben } = await testTurns({ engine: { caps: {} } });
  addProbe(services, order);
  say(chat([ben]), 'Order a cake');
  const { runId, callTool } = await next();
  const results: unknown[] = [];
  services.bus.on('run.item', ({ effectStatus }) => {
    if (effectStatus !== 'confirmed') return;
    results.push(services.runs.itemByKey(`${runId}:c1:result`)?.data.output);
    services.ledger.recording.clear();
  });
  await callTool('probe.run', {}, 'c1');
  await crash();
  expect(results).toEqual(['ran']);
  expect(JSON.stringify((await next()).history)).toContain('[its output]\\nran');
});

test.each(['here', 'elsewhere'])(
  'a turn that goes on after a crash is told again that a person had stopped the one before, %s',
  async (place) => {
    const { services, chat, say, next, crash, ben } = await testTurns();
    const trip = chat([ben]);
    say(trip, 'Book a train');
    await services.turns.cancelRun((await next()).runId, ownersStop);
    await settled();
    say(place === 'here' ? trip : chat([ben]), 'Order a cake');
    const told = /person stopped my .*Order a cake/s;
    expect((await next()).text).toMatch(told);
    await crash();
    expect((await next()).text).toMatch(told);
  },
);

test('a turn takes up no line of another chat in words that hold no longer', async () => {
  const heard: string[] = [];
  const steer = async (_: string, text: string) => heard.push(text) > 0;
  const { services, chat, say, next, ben } = await testTurns({ engine: { steer } });
  const [trip, launch] = [chat([ben]), chat([ben])];
  const { id: replyTo } = say(trip, 'A cake?', { authorId: ben });
  const lines = [say(trip, 'Order a cake', { replyTo }), say(trip, 'Order tea')] as const;
  await (await next()).end({ stop: 'error', error: { code: 'internal', message: 'Broken.' } });
  services.chats.edit(lines[0].id, 'Order a pie', humanId);
  // As from another PC, whose deletion lost against the edit.
  const details = { deleted: lines[0].id, by: humanId };
  services.chats.status(trip, { type: 'note', text: 'Message #2 was deleted', details });
  say(launch, 'Hello');
  const { text, end } = await next();
  const changed =
    /#2; it now reads \(it orders nothing in this turn\): "Order a pie" \(reply to .*\) \(I had read: "Order a cake"\)/;
  expect(text).toMatch(new RegExp(`${changed.source}[^]*Hello`));

  services.chats.edit(lines[1].id, 'Order coffee', humanId);
  services.chats.removeMessage(lines[0].id, humanId);
  await settled();
  expect(heard).toEqual([
    expect.stringMatching(/#3; it now reads \(it orders nothing in this turn\): "Order coffee"/),
    expect.stringMatching(/deleted their message .*\(#2\)/),
  ]);
  await end('Hello.');
  say(launch, 'Thanks');
  expect((await next()).text).not.toContain('it now reads');
});

test('an agent that is to try again reads nothing anew that it has dealt with in silence', async () => {
  const { services, chat, say, next, answers, ben } = await testTurns();
  const [trip, launch] = [chat([ben]), chat([ben])];
  say(trip, 'Order a cake');
  await (await next()).end(`<chat to="${launch}">Ordered.</chat> <idle/>`);
  say(trip, 'Order tea');
  const cut = await next();
  cut.onEvent({ type: 'text', delta: 'I am about to' });
  await cut.end({ stop: 'error', error: { code: 'internal', message: 'Cut off.', details: { cutOff: true } } });
  callMethod(services, 'messages.retry', { messageId: answers(trip)[0]?.id });
  const { text } = await next();
  expect(text).toContain('Order tea');
  expect(text).not.toContain('Order a cake');
});
