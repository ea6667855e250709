import { expect, test } from 'vitest';
import type { SplitGroup, SplitPart } from '../../../../common/records/split.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { SplitStore } from '../../../splits/split-store.ts';
import { journalAnswer } from '../../../splits/texts/part-answer.ts';
import { promptRequest } from '../prompt.test-support.ts';

/** Mara's prompt, while the parts of her split are at work. */
async function splitCompany() {
  const { services, mara, chat } = await testCompany();
  const { clock, runs } = services;
  const store = new SplitStore(services.db);
  const chatId = chat([mara], { title: 'Trips' });
  const group = (id: string, more: Partial<SplitGroup> = {}) =>
    store.saveGroup({
      id,
      agentId: mara,
      parentRunId: 'r',
      conversationId: chatId,
      thread: 'main',
      goal: 'Plan the trip',
      ultra: false,
      status: 'running',
      parts: 0,
      createdAt: clock.now(),
      ...more,
    });
  const part = (groupId: string, idx: number, more: Partial<SplitPart> = {}) => {
    const id = `spl_${groupId}_${idx}`;
    store.saveSplit({
      id,
      groupId,
      agentId: mara,
      idx,
      of: 0,
      title: `Part ${idx}`,
      brief: '',
      context: 'brief',
      after: [],
      worktree: false,
      status: 'running',
      attempts: 1,
      createdAt: 1,
      ...more,
    });
    return runs.start({ agentId: mara, trigger: 'split', splitId: id, model: 'x:m', effort: 'high' }).id;
  };
  const call = (runId: string, name: string, summary: string) =>
    runs.item(runId, { kind: 'tool_call', name, data: { callId: summary, summary } });
  const say = (runId: string, text: string) => runs.item(runId, { kind: 'note', name: 'Update', data: { text } });
  const sections = (thread: string, conversationId = chatId) => {
    const prompt = services.prompts.prompt(promptRequest(services, mara, { thread, conversationId }));
    return Object.fromEntries(prompt.sections.map(({ name, text }) => [name, text]));
  };
  return { services, mara, chatId, group, part, call, say, sections };
}

test('an agent sees its parts at work, and what they said since its last turn', async () => {
  const { services, mara, chatId, group, part, call, say, sections } = await splitCompany();
  expect(sections('main')).not.toHaveProperty('splits');
  group('g1');
  const [hotels, trains] = [part('g1', 1), part('g1', 2, { status: 'done' })];
  part('g1', 3, { status: 'pending', after: [1, 2] });
  part('g1', 4, { status: 'failed', error: 'No\nnetwork' });
  for (const name of ['a', 'b', 'c', 'd']) call(hotels, 'web.fetch', name);
  call(hotels, 'agents.split_tell', 'To my origin: Which city?');
  journalAnswer(services, trains, '\n**Night train**\nat nine', 'internal');
  say(hotels, 'Before.');
  services.clock.advance(10);
  const turn = services.runs.start({ agentId: mara, trigger: 'message', conversationId: chatId });
  services.runs.end(turn.id, { status: 'done' });
  services.clock.advance(10);
  for (const text of ['One.', 'Two.', 'Three.']) say(hotels, text);

  const { splits, 'part-lines': lines } = sections('main');
  expect(splits?.split('\n').slice(0, -1)).toEqual([
    '## My parts',
    'Group g1 "Plan the trip" – 1 of 4 done, 1 running, 1 not started yet, 1 did not finish:',
    '- #1 Part 1 – working · x:m · high · last steps: web.fetch b → web.fetch c → web.fetch d · told me: "Which city?"',
    '- #2 Part 2 – done · x:m · high · result: **Night train**',
    '- #3 Part 3 – waits for #1, #2 · x:m · high',
    '- #4 Part 4 – failed (No network) · x:m · high',
  ]);
  expect(lines?.split('\n').slice(1)).toEqual([
    '- #1 “Part 1”: Two',
    '- #1 “Part 1”: Three',
    '+ 1 more line – agents.split_results {"groupId", "idx", "steps"} shows what one does.',
  ]);
  expect(sections('main', '').splits).toContain('"Plan the trip" – ');

  group('g2', { goal: 'Many' });
  for (let idx = 1; idx <= 30; idx++) part('g2', idx, { status: idx < 3 ? 'running' : 'done' });
  expect(sections('main').splits).toContain('- 28 more: 28 done – agents.split_results {"groupId", "idx"} shows one.');
});

test('a part reads its place in the whole, and the newest words of the others', async () => {
  const { group, part, say, sections } = await splitCompany();
  group('g1');
  const [own, other] = [part('g1', 1, { worktree: true, branch: { name: 'ot/x' } }), part('g1', 2)];
  for (const runId of [own, other]) say(runId, `From ${runId === own ? 'me' : 'the other'}`);
  const { split, 'part-lines': lines, splits } = sections('split:spl_g1_1');
  expect(split).toMatch(
    /^## My part #1 of 2\nI am Mara – this part of me takes “Part 1” all the way \(the whole: Plan the trip\)/,
  );
  expect(split).toMatch(/\nMy other parts: #2 Part 2\.\nI work in my own git worktree \(branch ot\/x\) – /);
  expect(lines?.split('\n').slice(2)).toEqual(['- #2 “Part 2”: From the other']);
  expect(splits).toBeUndefined();
});
