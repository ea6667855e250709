import { expect, test } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import type { StructuredRequest } from '../models/helper-calls/structured-runner.ts';
import { companionCompany, lineOf, numberOf } from './companion/companion.test-support.ts';
import { forgetEverywhere } from './knowledge/forget-everywhere.ts';
import { keepThoughts } from './thoughts.ts';
import { newestFactsFirst } from './words/dated-facts.ts';

interface Told {
  title: string;
  text: string;
}

// biome-ignore format: a table
const pairs: Record<string, [Told, Told]> = {
  'two children’s swimming': [
    { title: 'Swimming of Ida', text: 'Ida swims on Tuesdays at 16:00 in the city baths.' },
    { title: 'Swimming of Max', text: 'Max swims on Tuesdays at 17:00 in the city baths.' },
  ],
  'two doses of a syrup': [
    { title: 'Syrup for Ida', text: 'Ida takes 5 ml of the cough syrup every evening.' },
    { title: 'Syrup for Max', text: 'Max takes 10 ml of the cough syrup every evening.' },
  ],
  'two bins': [
    { title: 'Paper bin', text: 'The paper bin goes out every second Monday before seven.' },
    { title: 'Glass bin', text: 'The glass bin goes out every second Friday before seven.' },
  ],
};

/** Told to Mara, one after the other, and noted by her or by her companion. */
async function noted(facts: readonly Told[], how: 'tool' | 'companion' | 'companion that names the first') {
  const company = await companionCompany();
  const { services, knowledge, mara, chatId, turn, answer, say } = company;
  const call = toolsOf(services, mara, { conversationId: chatId });
  const keep =
    (fact: Told) =>
    async ({ prompt }: StructuredRequest) => {
      const n = how === 'companion' ? 0 : numberOf(prompt, facts[0]!.title) || 0;
      return {
        keep: [{ ...fact, n, from: [lineOf(prompt, fact.text)], folder: 'company', kind: 'fact', instead: '' }],
      };
    };
  const answers: string[] = [];
  for (const fact of facts) {
    services.clock.advance(60_000);
    if (how === 'tool') {
      say(chatId, fact.text);
      answers.push((await call('memory.write', { ...fact, folder: 'company', description: 'At home' })).text);
    } else {
      answer(keep(fact));
      await turn(fact.text);
    }
  }
  return { ...company, answers, notes: await knowledge.list() };
}

test.each(
  Object.entries(pairs).flatMap(([what, facts]) =>
    (['tool', 'companion', 'companion that names the first'] as const).map((how) => ({ what, facts, how })),
  ),
)('$what are both remembered ($how)', async ({ facts, how }) => {
  const held = (await noted(facts, how)).notes.map(({ body }) => body).join('\n');
  for (const { text } of facts) expect(held).toContain(text);
});

test('under one title the agent reads what no longer stands there, and the companion takes nothing away', async () => {
  const facts = pairs['two children’s swimming']!.map(({ text }) => ({ title: 'Swimming', text }));
  const { answers, notes, knowledge } = await noted(facts, 'tool');
  expect(notes.map(({ body }) => body)).toEqual([facts[1]!.text]);
  expect(JSON.parse(answers[1]!)).toMatchObject({
    outcome: 'updated',
    before: expect.stringContaining(facts[0]!.text),
  });
  expect(knowledge.history(notes[0]!.id).map(({ body }) => body)).toEqual(facts.map(({ text }) => text));

  const [grown] = (await noted(facts, 'companion')).notes;
  expect(
    newestFactsFirst(grown!.body)
      .split('\n\n')
      .map((fact) => fact.replace(/^.*?\d\d:\d\d: /, '')),
  ).toEqual([facts[1]!.text, facts[0]!.text]);
});

test.each(Object.entries(pairs))(
  'of %s, one that is forgotten leaves what was noted of the other',
  async (_, facts) => {
    const { services, knowledge, mara, notes } = await noted(facts, 'tool');
    const [gone, stays] = facts.map(({ text }) => text);
    keepThoughts(services, services.agents.get(mara)!, `${gone}\n${stays}`);
    await forgetEverywhere(services, notes.find(({ body }) => body === gone)!.id, humanId);
    const left = (await knowledge.newest()).map(({ body }) => body).join('\n');
    expect([left.includes(gone!), left.split(stays!).length - 1]).toEqual([false, 2]);
  },
);
