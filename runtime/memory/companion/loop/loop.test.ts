import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import type { StructuredRequest } from '../../../models/helper-calls/structured-runner.ts';
import { companionCompany } from '../companion.test-support.ts';

const step = (tool: string, args: object = {}) => ({ why: '', tool, args: JSON.stringify(args) });
const done = step('done', { answer: 'Nothing.' });

async function asking() {
  const company = await companionCompany();
  const { services, mara, chatId, answer, asked } = company;
  const call = toolsOf(services, mara, { conversationId: chatId });
  return {
    ...company,
    async ask(steps: Parameters<typeof answer>, args: object = {}) {
      answer(...steps);
      return (await call('subconscious', { ask: 'Where do invoices go?', ...args })).text;
    },
    stepsSeen: () => asked.at(-1)!.prompt.split('My steps so far:')[1],
  };
}

test('it looks things up, and shows the agent the hits that it names', async () => {
  const { ask, note, say, chatId, asked } = await asking();
  note('Invoices', 'Every invoice goes to Kestrel.');
  say(chatId, 'About last month');
  const answer = await ask([
    step('knowledge.find', { query: 'invoice' }),
    step('vector.search', { query: 'Kestrel', in: ['memory'] }),
    step('agent.tell', { text: 'Mind the date.' }),
    `So: ${JSON.stringify(step('done', { answer: 'To Kestrel.', show: ['h1', 'h9'], note: 'It is old.' }))}`,
  ]);
  expect(answer.split('\n\n')).toEqual([
    'To Kestrel.',
    'Noticed, to tell the person when I answer: It is old.\nmemory/company/invoices.md: Invoices (2026-03-02): Every invoice goes to Kestrel.',
    'Mind the date.',
    '(This answer used: knowledge.find, vector.search, agent.tell.)',
  ]);
  expect(asked[3]?.prompt.match(/^h\d/gm)).toEqual(['h1', 'h1']);
  expect(asked[0]?.prompt).toContain('What happened:\n2026-03-02 10:00, The person: About last month');
  await ask([done], { context: 'none' });
  expect(asked[4]?.prompt).not.toContain('last month');
});

test('of what it cannot open itself it says that the agent can', async () => {
  const { services, answer, asked } = await asking();
  const home = tempFolder();
  writeFileSync(join(home, 'AGENTS.md'), 'Invoices go to Kestrel.');
  const cora = services.agents.create({ name: 'Cora', home, createdBy: humanId }).id;
  answer(done);
  await toolsOf(services, cora)('subconscious', { ask: 'Where do invoices go?' });
  expect(asked[0]?.prompt).toMatch(/AGENTS\.md .* · for the main AI to open: files\.read /);
});

const [nothing, failed] = ['The subconscious has nothing to add.', 'The subconscious could not answer.'];
test.each([
  ['answers that are no calls', ['Hello', { tool: 'done', args: '{' }], 2, failed],
  ['a dead model', Array(3).fill(() => Promise.reject(new Error('down'))), 2, failed],
  ['the same call again and again', Array(5).fill(step('memory.browse')), 3, nothing],
  ['endless new calls', Array.from({ length: 20 }, (_, n) => step('memory.read', { path: `n${n}` })), 12, nothing],
  [
    'prompts that grow too large',
    [step('nope', { text: 'x'.repeat(400_000) }), done],
    1,
    'The subconscious could not answer in time.',
  ],
  ['an empty end, twice', [step('done'), step('done')], 2, nothing],
])('the loop ends on %s', async (_, steps, calls, text) => {
  const { ask, asked } = await asking();
  expect([await ask(steps), asked.length]).toEqual([text, calls]);
});

test('it writes only what it was shown, looks at a close title first, and leaves pinned notes alone', async () => {
  const { ask, note, knowledge, mara, stepsSeen, services } = await asking();
  note('Invoices address', 'Kestrel.', { folder: `agents/${mara}` });
  const pinned = note('Office', 'Dock Street.', { folder: 'company/pinned' });
  const write = step('memory.write', { title: 'Invoices address abroad', text: 'Heron.' });
  await ask([
    step('memory.write', { title: 'Quarterly revenue', text: 'Turnover doubled within Scandinavian markets.' }),
    write,
    write,
    step('memory.write', { path: pinned, title: 'Office', text: 'Pier 9.' }),
    step('memory.forget', { path: pinned }),
    step('voice.words', { words: [' Kestrel ', 'kestrel', 'x'.repeat(81)] }),
    done,
  ]);
  expect(
    stepsSeen()
      ?.match(/^(Not \w+( yet)?|created|learned):/gm)
      ?.join(' '),
  ).toBe('Not written: Not written yet: created: Not changed: Not changed: learned:');
  expect([knowledge.get(pinned)?.body, services.settings.get().voice.vocabulary]).toEqual([
    'Dock Street.',
    ['Kestrel'],
  ]);
});

test('it finds neither a file that the gate keeps from the agent, nor the notes of another agent', async () => {
  const { ask, services, note, ben, stepsSeen } = await asking();
  const [outside, inside] = [join(tempFolder(), 'diary.txt'), join(services.paths.workspace, 'plan.txt')];
  writeFileSync(outside, 'heron hidden');
  writeFileSync(inside, 'heron open');
  note('Heron', 'heron hidden', { folder: `agents/${ben}` });
  await services.vectors.embed([outside]);
  services.settings.update({ security: { mode: 'secure' } });
  await ask([
    step('vector.embed', { paths: [outside, 'plan.txt'] }),
    step('vector.search', { query: 'heron', in: [outside, 'plan.txt', 'memory'] }),
    step('knowledge.find', { query: 'heron' }),
    done,
  ]);
  expect(stepsSeen()).toContain('heron open');
  expect(stepsSeen()).not.toContain('hidden');
});

test('a model that hangs is given up after five minutes in all, and what it told until then is shown', async () => {
  const { ask, asked } = await asking();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const hang = (ms: number) => async (request: StructuredRequest) => {
    await vi.advanceTimersByTimeAsync(ms);
    request.signal?.throwIfAborted();
    return step('agent.tell', { text: 'Mind the date.' });
  };
  expect(await ask([hang(170_000), hang(130_000), done])).toBe('Mind the date.');
  expect(asked).toHaveLength(2);
});
