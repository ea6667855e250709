import { expect, test } from 'vitest';
import { humanId } from '../../common/ids.ts';
import type { JsonObject } from '../../common/json.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { withChanges } from './text-changes.ts';

const noSecrets = { secrets: { redact: (text: string) => text } } as never;

test.each([
  ['one word', [{ old: 'Oats', new: 'Rye' }], '- Rye\n- Salt'],
  ['a line that goes', [{ old: '- Oats', new: '' }], '- Salt'],
  [
    'a line that is a part of another, too',
    [{ old: '- Oats', new: '- Rye' }],
    '- Rye\n- Oats, fine',
    '- Oats\n- Oats, fine',
  ],
  [
    'an indented line',
    [{ old: '  - Oats\n', new: '  - Rye\n' }],
    '- Bread\n  - Rye\n- Salt',
    '- Bread\n  - Oats\n- Salt',
  ],
  ['one more point', [{ new: '- Milk' }], '- Oats\n- Salt\n- Milk'],
  ['a paragraph', [{ new: 'By Monday.' }], '- Oats\n- Salt\n\nBy Monday.'],
  [
    'one after the other',
    [
      { old: 'Oats', new: 'Rye' },
      { old: 'Rye', new: 'Corn' },
    ],
    '- Corn\n- Salt',
  ],
])('a text with %s', (_, changes, text, before = '- Oats\n- Salt') => {
  expect(withChanges(noSecrets, before, changes, 'it')).toBe(text);
});

test.each(['Milk', '- '])('words that do not stand there once are refused with the text as it is: "%s"', (old) => {
  const change = () => withChanges(noSecrets, '- Oats\n- Salt', [{ new: 'x' }, { old, new: '' }], 'the list');
  expect(change).toThrow(/^Nothing was written: the list .*\n\n- Oats\n- Salt$/s);
});

test('a text that is sent whole, as if it took the place of the old one, is not put below that', () => {
  const send = (text: string) =>
    withChanges(noSecrets, '- [ ] Oats\n- [ ] Salt\n- [ ] Tea', [{ new: text }], 'the list');
  expect(() => send('- [x] Oats\n- [ ] Salt\n- [ ] Milk')).toThrow('holds most of this already');
  expect(send('- [ ] Salt')).toMatch(/Tea\n- \[ \] Salt$/);
});

test('whatever the person changes while an agent is at work stays when it changes its own part', async () => {
  const { services, mara } = await testCompany();
  const { agents, tasks, skills, modes } = services;
  const call = toolsOf(services, mara);
  const theirs = 'Never write to Mr Meyer.';
  agents.update(mara, { instructions: 'I sell tours.', skills: ['pdf'] });
  skills.save({ name: 'sell', body: 'I sell tours.', ownerAgentId: mara });
  const mode = { key: 'shop', name: 'Shop', description: 'The shop' };
  modes.save({ ...mode, instructions: 'I sell tours.', skills: ['pdf'], tools: ['*'] });
  const points = ['Buy tea', 'Buy cake', 'Lay the table'].map((text) => ({ text, done: false }));
  const { id } = tasks.create({ title: 'Party', notes: 'I sell tours.', assigneeId: mara, createdBy: humanId });
  tasks.update(id, { checklist: points }, humanId);

  const both = `I sell tours.\n\n${theirs}`;
  agents.update(mara, { instructions: both, skills: ['pdf', 'mail'] });
  skills.save({ name: 'sell', body: both, ownerAgentId: mara });
  modes.save({ ...mode, instructions: both, skills: ['pdf', 'mail'], tools: ['*', '!shell.*'] });
  const [tea, cake, table] = tasks.require(id).ledger.checklist ?? [];
  tasks.update(id, { notes: both, checklist: [tea!, { ...cake!, done: true }, table!] }, humanId);

  const change = { old: 'tours', new: 'cruises' };
  const steps: [string, JsonObject][] = [
    ['agents.update', { instructions: [change], skills: ['maps'], dropSkills: ['pdf'] }],
    ['skills.save', { name: 'sell', changes: [change] }],
    ['modes.save', { key: 'shop', instructions: [change], skills: ['maps'], drop: ['pdf'] }],
    [
      'tasks.update',
      {
        id,
        notes: [change],
        plan: [
          { id: tea!.id, done: true },
          { text: 'Sing', before: table!.id },
        ],
      },
    ],
  ];
  for (const [tool, args] of steps) expect([tool, (await call(tool, args)).isError]).toEqual([tool, false]);
  const text = `I sell cruises.\n\n${theirs}`;
  expect([agents.instructions(mara).forOwnerAlone(), skills.get('sell', mara)?.body.trim()]).toEqual([text, text]);
  expect(agents.require(mara).skills).toEqual(['mail', 'maps']);
  expect(modes.get('shop')).toMatchObject({ instructions: text, skills: ['mail', 'maps'], tools: ['*', '!shell.*'] });
  const { notes, ledger } = tasks.require(id);
  expect([notes, ledger.plan]).toEqual([text, ['✓ Buy tea', '✓ Buy cake', 'Sing', 'Lay the table']]);

  const whole = await call('skills.save', { name: 'sell', body: 'I sell cruises.' });
  expect(whole.text).toContain(`The body of sell now:\n\n${text}`);
  expect((await call('tasks.update', { id, plan: [{ id: 'p9', done: true }] })).text).toContain('p2: ✓ Buy cake');

  // The habit of sending all points takes back none of what others did to them, and makes none twice.
  const all = ['Buy tea', 'Buy cake', 'Sing', 'Lay the table'].map((text) => ({ text, done: text === 'Buy tea' }));
  const opened = await call('tasks.update', { id, plan: all });
  expect(opened.text).toContain('{ id: "p2", done: false } opens it again');
  all[1]!.done = true;
  // As some models write a list.
  expect((await call('tasks.update', { id, plan: JSON.stringify(all) })).isError).toBe(false);
  expect((await call('tasks.update', { id, plan: { id: table!.id, done: true } })).isError).toBe(false);
  expect((await call('tasks.update', { id, plan: [] })).isError).toBe(true);
  expect(tasks.require(id).ledger.plan).toEqual(['✓ Buy tea', '✓ Buy cake', 'Sing', '✓ Lay the table']);
});
