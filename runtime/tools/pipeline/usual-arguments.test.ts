import { expect, test } from 'vitest';
import { toolSchema } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import type { JsonObject } from '../../../common/json.ts';
import { repeatField } from '../../../common/schedules/schedule-for-agents.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { textChanges } from '../text-changes.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import { resultText } from '../tool-result.ts';
import { addProbe } from '../tools.test-support.ts';

const inputSchema = toolSchema({
  id: is.text().maybe(),
  at: is.text().maybe(),
  agentId: is.text().maybe(),
  fromLine: is.integer(1).maybe(),
  limit: is.integer(1, 100).maybe(),
  price: is.number().maybe(),
  quiet: is.boolean.maybe(),
  status: is.oneOf(['open', 'waiting', 'done', 'dropped']).maybe(),
  priority: is.oneOf(['normal', 'high', 'urgent']).maybe(),
  effort: is.oneOf(['low', 'medium', 'high']).maybe(),
  days: is.list(is.oneOf(['mon', 'tue'])).maybe(),
  after: is.list(is.text()).maybe(),
  plan: is.list(is.record({ text: is.text(), done: is.boolean.maybe() })).maybe(),
  notes: textChanges.maybe(),
  place: is.text().orNull(),
  kind: is.text().maybe(),
  doneWhen: is.text().maybe(),
  allDay: is.boolean.maybe(),
  waiting: is.text().maybe(),
  repeat: repeatField.maybe(),
});

async function probe(more: Partial<ToolDefinition> = {}) {
  const { services, mara } = await testCompany();
  const ran = addProbe(services, { inputSchema, ...more });
  const call = toolsOf(services, mara);
  return async (args: JsonObject, name = 'probe.run') => {
    const said = resultText(await call(name, args));
    return [said, ran.splice(0)[0]];
  };
}

test('what can mean one thing alone is taken as that', async () => {
  const call = await probe();
  const cases: [JsonObject, JsonObject][] = [
    [{ at: null, after: null, status: '', limit: null, soon: null }, {}],
    [
      { at: '', place: null },
      { at: '', place: null },
    ],
    [
      { quiet: 'true', limit: '5' },
      { quiet: true, limit: 5 },
    ],
    [{ status: 'completed' }, { status: 'done' }],
    [{ status: 'In progress' }, { status: 'open' }],
    [
      { priority: 'medium', effort: 'normal', days: ['Monday'] },
      { priority: 'normal', effort: 'medium', days: ['mon'] },
    ],
    [
      { after: '1.1.5', days: 'tue' },
      { after: ['1.1.5'], days: ['tue'] },
    ],
    [{ plan: ['Call', { text: 'Write' }] }, { plan: [{ text: 'Call' }, { text: 'Write' }] }],
    [
      { agent: 'Mara', from_line: 3, type: 'x' },
      { agentId: 'Mara', fromLine: 3, kind: 'x' },
    ],
    [{ probeId: '1.1.5' }, { id: '1.1.5' }],
    [{ repeat: 'daily' }, { repeat: { every: 'daily' } }],
  ];
  for (const [sent, taken] of cases) expect(await call(sent)).toEqual(['ran', taken]);
  for (const sent of [{ args: { at: 'x' } }, { arguments: { at: 'x' } }, { at: 'x' }]) {
    expect(await call({ name: 'probe.run', ...sent }, 'tools.call')).toEqual(['ran', { at: 'x' }]);
  }
});

test('what may mean two things, or would be lost, is refused', async () => {
  const call = await probe();
  for (const sent of [
    { status: 'pending' },
    { limit: 500 },
    { recursive: true },
    { deadline: 'Friday' },
    { price: '1.900' },
    { after: '1.1.5, 1.1.6' },
    { plan: '- Call\n- Write' },
    { when: 'Friday' },
    { notes: 'The bank calls back.' },
    { all: true },
    { todo: 'Call Ben' },
    { status: 'ok' },
    { agent: 'Mara', agent_id: 'Ben' },
  ]) {
    expect(await call(sent)).toEqual([expect.stringContaining('Invalid arguments for probe.run'), undefined]);
  }
});

test('a tool that reads goes on without what only says how much, and tells it', async () => {
  const call = await probe({ category: 'read', does: 'reads' });
  expect(await call({ limit: 500, fromLine: 0, recursive: true })).toEqual([
    expect.stringMatching(
      /^ran\nlimit was taken as 100, .* fromLine was taken as 1, .* recursive was left out: probe.run takes id, /,
    ),
    { limit: 100, fromLine: 1 },
  ]);
  expect(await call({ folder: 'Bills' })).toEqual([expect.stringContaining('folder: unknown property'), undefined]);
});
