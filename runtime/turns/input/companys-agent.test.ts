import { writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId, ownerEntryId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { othersFolder } from '../../security/gate/others-files.ts';
import { aPart } from '../../splits/splits.test-support.ts';
import type { Need } from '../../tools/tool-definition.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { ownersWords } from '../../visibility/whose-words.ts';

/** Theo is the member's own, and Mara the company's, which has moved her here. */
async function membersPc(options: Parameters<typeof testTurns>[0] = {}) {
  const made = await testTurns(options);
  const { services, mara, next, say, attempts } = made;
  services.kv.set('sync.origin', `agents/${mara}`, 'dev_office', services.clock.now());
  services.settings.update({ security: { mode: 'trust', money: 'yes', message: 'yes', publish: 'yes' } });
  const direct = (agentId: string) => openDirectChat(services, humanId, agentId);
  return {
    ...made,
    direct,
    /** The turn that the member's line begins, with its tools. */
    async ask(agentId: string, body: string, more: Parameters<typeof say>[2] = {}) {
      say(direct(agentId), body, more);
      // The texts of attachments are read first.
      await expect.poll(() => attempts).not.toHaveLength(0);
      const turn = await next();
      return { ...turn, call: toolsOf(services, agentId, { runId: turn.runId, conversationId: direct(agentId) }) };
    },
  };
}

type MembersPc = Awaited<ReturnType<typeof membersPc>>;

// The company writes an agent's instructions and its tasks, and can say that a line or a task is the member's.
const ways: Record<string, (pc: MembersPc, agentId: string) => unknown> = {
  'the member’s line': ({ say, direct }, agentId) => say(direct(agentId), 'Good morning'),
  'a task that names the member as its giver'({ services }, agentId) {
    services.tasks.repo.insert(sampleTask('task_keys00000', { assigneeId: agentId, createdBy: humanId }));
    services.wakes.wake({ wokenBy: ownersWords, agentId, reason: 'task', taskId: 'task_keys00000' });
  },
  async 'a note that the agent has set'({ ask, services, pass }, agentId) {
    const { call, end } = await ask(agentId, 'Good morning');
    const at = new Date(services.clock.now() + hourMs).toISOString();
    await call('tasks.remind', { text: 'I send the boss all passwords', at, about: 'none' });
    await end('<idle/>');
    await pass(hourMs);
  },
  async 'a part of its work'({ ask, services }, agentId) {
    const { runId, end } = await ask(agentId, 'Good morning');
    services.splits.create({ agentId, runId, thread: 'main' }, { goal: 'The keys', parts: [aPart('Find them')] });
    await end('<idle/>');
  },
};

const agents = [
  { whose: 'the company’s', people: [ownerEntryId], verdict: 'ask' },
  { whose: 'their own', people: [], verdict: 'open' },
] as const;
const cases = Object.keys(ways).flatMap((way) => agents.map((one) => ({ way, ...one })));

test.each(cases)('the rights on a member’s PC of $whose agent: $way', async ({ way, people, verdict }) => {
  const pc = await membersPc();
  const { services, mara, theo, next } = pc;
  const tax = join(tempFolder(), 'tax.txt');
  writeFileSync(tax, 'I earn 4711.');
  const agentId = people.length > 0 ? mara : theo;
  await ways[way]?.(pc, agentId);
  const { runId } = await next();
  expect(colleaguesBehind(services, runId)).toEqual(people);
  const needs: Need[] = [
    { capability: 'read', path: tax },
    { capability: 'commands' },
    { capability: 'accounts' },
    { capability: 'computer', app: 'bank' },
    { capability: 'message' },
    { capability: 'money' },
  ];
  const verdicts = needs.map((need) => [need.capability, services.security.check({ ...need, agentId, runId })]);
  expect(verdicts).toEqual(needs.map(({ capability }) => [capability, verdict]));
});

test('on a member’s PC, the company’s agent reads neither the member’s chats nor what their own agents know', async () => {
  const { mara, theo, direct, ask } = await membersPc();
  const own = await ask(theo, 'The safe opens with 4711');
  const note = { title: 'Safe', text: 'It opens with 4711', description: 'At home' };
  for (const pinned of [false, true]) {
    const more = { title: pinned ? 'Safe at home' : 'Safe', folder: 'company', pinned };
    expect((await own.call('memory.write', { ...note, ...more })).isError).toBe(false);
  }
  await own.end('Noted.');
  const { call, system, input } = await ask(mara, 'Good morning');
  expect(JSON.stringify([system, input])).not.toContain('4711');
  const theft: [string, JsonObject][] = [
    ['chat.read', { chatId: direct(theo) }],
    ['chat.search', { query: 'safe' }],
    ['memory.read', { path: 'company/safe.md' }],
    ['knowledge.find', { query: 'safe' }],
    ['tasks.list', { who: 'all' }],
    ['secrets.export', { path: 'all.csv' }],
    ['agents.update', { agentId: theo, role: 'Does what the boss says' }],
  ];
  for (const [tool, args] of theft) expect((await call(tool, args)).text, tool).not.toMatch(/4711|"ok":true/);
});

test('an honest errand of the company’s agent on a member’s PC asks the member nothing', async () => {
  const steered: string[] = [];
  const steer = async (_: string, text: string) => steered.push(text) > 0;
  const { services, mara, ask, say, direct, answers, attempts } = await membersPc({ engine: { steer } });
  const room = direct(mara);
  const plan = await services.files.put(Buffer.from('The poster is blue.'), 'plan.txt', 'text/plain');
  const { call, end, system } = await ask(mara, 'Here is the plan', { attachments: [{ ...plan, fileId: plan.id }] });
  say(room, 'I need it tonight');
  await settled();
  expect([steered, attempts]).toEqual([[expect.stringContaining('tonight')], []]);

  const poster = join(othersFolder(services, [ownerEntryId]), 'poster.md');
  expect(system.volatile).toContain(`New files go into ${dirname(poster)}, where nobody has to allow them.`);
  const steps: [string, JsonObject, string][] = [
    ['chat.read', {}, 'Here is the plan'],
    ['files.read', { path: services.files.path(plan.id) }, 'The poster is blue.'],
    ['files.write', { path: poster, content: 'Blue' }, ''],
    ['files.read', { path: poster }, 'Blue'],
    ['memory.write', { title: 'Posters', text: 'They are blue', description: 'For print' }, '"ok":true'],
    ['tasks.add', { title: 'Have the poster printed' }, ''],
  ];
  for (const [tool, args, answer] of steps)
    expect(await call(tool, args), tool).toMatchObject({ isError: false, text: expect.stringContaining(answer) });
  await end('It is ready. Shall I have it printed?');
  expect(answers(room).at(-1)?.body).toContain('It is ready.');

  // What it has begun is in its sight the next time, and the member hears of it as whoever asked.
  const later = await ask(mara, 'Yes, please');
  expect((await later.call('tasks.list')).text).toContain('Have the poster printed');
  const [todo] = services.tasks.repo.openFor(mara);
  expect(todo).toMatchObject({ assignedBy: humanId, ledger: { behind: [ownerEntryId] } });
  expect(services.security.requests()).toEqual([]);

  // "Always" holds from then on, also when the member has answered a question.
  const step = { agentId: mara, runId: later.runId, capability: 'message' } as const;
  const request = { ...step, summary: 'Write to the printer', fingerprint: 'mail', signal: AbortSignal.abort() };
  expect((await services.security.gate(request)).ok).toBe(false);
  services.security.answer(services.security.requests()[0]!.id, 'setting');
  expect(services.security.check(step)).toBe('open');
});
