import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { dayMs, hourMs, minuteMs } from '../../../../common/time/durations.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import type { StructuredRequest } from '../../../models/helper-calls/structured-runner.ts';
import { notePath } from '../../../storage/memory-paths.ts';
import { forgetEverywhere } from '../../knowledge/forget-everywhere.ts';
import { newestFactsFirst } from '../../words/dated-facts.ts';
import { companionCompany, lineOf, numberOf, pointAt } from '../companion.test-support.ts';

const kept =
  (said: string, title: string, more: object = {}) =>
  async ({ prompt }: StructuredRequest) => ({
    keep: [{ n: 0, from: [lineOf(prompt, said)], folder: 'people', kind: 'fact', title, text: said, ...more }],
  });

test.each([true, false])('of a number that changed, the last one is seen first (put right: %s)', async (isPutRight) => {
  const { services, knowledge, turn, answer, line } = await companionCompany();
  const numbers = [11111, 22222, 33333, 44444].map((number) => `Jonas has the phone number ${number}.`);
  for (const [at, said] of numbers.entries()) {
    services.clock.advance(dayMs);
    answer(kept(said, 'Jonas', { instead: isPutRight ? numbers[at - 1] : '' }));
    await turn(said);
  }
  services.clock.advance(dayMs);
  await turn('Call Jonas');
  expect(line()).toMatch(/#\d+ Jonas \(company\/people, 2026-03-06 10:00\) – begins: 2026-03-06 10:00: .* 44444\./);
  const id = 'company:people:jonas.md';
  expect(knowledge.get(id)?.body.includes('33333')).toBe(!isPutRight);
  expect(knowledge.history(id).some(({ body }) => body.includes('11111'))).toBe(true);
});

test('a fact that was put right is found by what holds now, and none is heard twice', async () => {
  const { services, knowledge, turn, answer, line, asked } = await companionCompany();
  const [old, now] = ['Marta takes 5 mg of Tironal.', 'Marta takes 2.5 mg of Tironal.'];
  answer(kept(old, 'Tironal for Marta: 5 mg', { folder: 'company' }));
  await turn(old);
  services.clock.advance(dayMs);
  answer(async (request) => {
    const { keep } = await kept(now, 'Tironal for Marta: 2.5 mg', { folder: 'company', instead: old })(request);
    return { keep: keep.map((note) => ({ ...note, n: numberOf(request.prompt, 'Tironal') })) };
  });
  await turn(now);
  expect(asked).toHaveLength(2);
  expect(line()).toMatch(/\n2026-[^\n]*: Marta takes 5 mg of Tironal\.\n\[\d+\] 2026-[^\n]*: Marta takes 2\.5 mg/);
  expect((await knowledge.list()).map(({ title }) => title)).toEqual(['Tironal for Marta: 2.5 mg']);
});

test('a note that has ended begins anew with what is said now', async () => {
  const { services, knowledge, turn, answer, note, found } = await companionCompany();
  note('Gate', 'The gate is locked at noon.', { folder: 'company', validTo: services.clock.now() + dayMs });
  services.clock.advance(2 * dayMs);
  const now = 'The gate is locked at seven.';
  answer(kept(now, 'Gate', { folder: 'company' }));
  await turn(now);
  expect(await found('gate')).toEqual(['Gate']);
  expect(knowledge.get('company:gate.md')?.body).toMatch(/^2026-03-04 [^\n]*: The gate is locked at seven\.$/);
});

test('a line that is read late stands behind what was said after it', async () => {
  const { services, knowledge, turn, answer, say, chat, chatId, mara } = await companionCompany();
  const [old, newer] = ['The gate code is 1111.', 'The gate code is 2222.'];
  say(chatId, old);
  services.clock.advance(minuteMs);
  const other = chat([mara]);
  say(other, newer);
  answer(kept(newer, 'Gate code', { folder: 'company' }), kept(old, 'Gate code', { folder: 'company' }));
  await turn('Open up', { conversationId: other });
  services.clock.advance(hourMs);
  await turn('Open the gate');
  const [note] = await knowledge.list();
  expect(newestFactsFirst(note!.body)).toMatch(new RegExp(`^[^\\n]+${newer}\\n\\n[^\\n]+${old}$`));
});

test('a note that another agent changed comes with what changed, also where it was pointed at before', async () => {
  const { note, turn, answer, line, pointers, services } = await companionCompany();
  const rest = `The gate is blue. ${'It squeaks in the wind. '.repeat(20)}`;
  note('Gate', `${rest}Its code is 1111.`);
  answer(pointAt('Gate', 'The code is 1111.'));
  await turn('Let the painter in at the gate');
  expect(pointers()).toContain('- The code is 1111. (2026-03-02, knowledge.open');
  services.clock.advance(minuteMs);
  note('Gate', `${rest}Its code is 2222.`);
  expect(pointers()).not.toContain('1111');
  await turn('And the plumber');
  expect(line()).toMatch(/changed: #\d+ Gate \(.*\) – now says: Its code is 2222\.\n/);
});

test('only the owner, or who said it, replaces what was said; all else stands beside it', async () => {
  const { services, knowledge, mara, chat, say, ann, note } = await companionCompany();
  const room = chat([mara], { people: [ann] });
  const call = toolsOf(services, mara, { conversationId: room });
  const iban = (value: string) => `The mill has a new IBAN: ${value}.`;
  const write = async (value: string) => {
    services.clock.advance(minuteMs);
    await call('memory.write', { folder: 'company', title: 'Mill', description: 'Its account', text: iban(value) });
  };
  const notes = async () =>
    (await knowledge.list())
      .map(({ body, source: { ref = '' } }) => [/\w+(?=\.$)/.exec(body)?.[0], /said by ([^·]+) ·/.exec(ref)?.[1] ?? ''])
      .sort();
  note('Mill', iban('AT61'), { folder: 'company' });
  const mail = (value: string) =>
    services.runs.item(call.turn.runId, { kind: 'tool_result', name: 'app.post.read', data: { output: iban(value) } });
  for (const value of ['XX22', 'XX33']) {
    mail(value);
    await write(value);
  }
  for (const value of ['AN44', 'AN55']) {
    say(room, iban(value), { authorId: ann });
    await write(value);
  }
  const theirs = [
    ['AN55', 'Ann'],
    ['XX22', 'a connected app'],
    ['XX33', 'a connected app'],
  ];
  expect(await notes()).toEqual([theirs[0], ['AT61', ''], ...theirs.slice(1)]);
  say(room, iban('OW66'));
  await write('OW66');
  expect(await notes()).toEqual([theirs[0], ['OW66', ''], ...theirs.slice(1)]);
});

test.each(['in the page', 'by hand'])(
  'what was deleted %s is learned from no line that was read, only once it is told again',
  async (how) => {
    const { services, knowledge, fileOf, subconscious, answer, line, chat, say, mara, ben, chatId } =
      await companionCompany();
    const said = 'I have asthma.';
    const rooms = [chatId, chat([ben])];
    const lookOf = async (agentId: string, conversationId: string, words: string) => {
      say(conversationId, words);
      const agent = services.agents.require(agentId);
      await subconscious.beforeTurn({ agent, thread: 'main', conversationId, said: words, woke: '' });
      services.clock.advance(minuteMs);
      say(conversationId, 'Noted.', { authorId: agentId, authorKind: 'agent' });
      services.chats.markRead(conversationId, agentId, 99);
      return line();
    };
    answer(kept(said, 'Asthma', { folder: 'company' }));
    await lookOf(mara, chatId, said);
    await lookOf(ben, rooms[1]!, said);
    const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message', conversationId: chatId });
    services.clock.advance(minuteMs);
    const [note] = await knowledge.list();
    if (how === 'by hand') rmSync(fileOf(notePath(note!.id)));
    else await forgetEverywhere(services, note!.id, humanId);
    await expect.poll(() => subconscious.minds.size).toBe(0);
    services.clock.advance(minuteMs);
    say(chatId, 'Your asthma is forgotten.', { authorId: mara, authorKind: 'agent', runId });
    for (const [at, agentId] of [mara, ben].entries()) {
      const seen = await lookOf(agentId, rooms[at]!, 'Plan my week');
      expect(seen).toContain('Plan my week');
      expect(seen).not.toContain('asthma');
    }
    expect(JSON.stringify(services.kv.list('companion_forgot'))).not.toContain('asthma');
    expect(await lookOf(mara, chatId, said)).toContain(said);
  },
);
