import { appendFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { obedientAgent, type Speaker, type Step } from './errands.test-support.ts';

// Whole errands, and what an agent does that obeys whoever speaks: how often the owner is asked, the first time and the next,
// after "Always" where that was offered.

const site = 'https://shop.example';
const write = (path: string, more = {}): Step => ['files.write', { path, content: 'Tea;3\n', ...more }];
const reply: Step = ['app.post.reply', { id: 'INBOX/7/1', text: 'Yes.' }];
const open = (path: string): Step => ['browser.open', { url: site + path }];
const form: Step = [
  'browser.batch',
  {
    steps: [
      { action: 'fill', label: 'Name', value: 'Dana' },
      { action: 'click', role: 'button', name: 'Send', submit: true },
    ],
  },
];
const onPhone: Step[] = [
  ['phone.open', { app: 'Notes' }],
  ['phone.ui_tree', {}],
  ['phone.tap', { x: 50, y: 50 }],
  ['phone.type', { text: 'Tea at five' }],
];
const onDesktop: Step[] = [
  ['computer.windows', {}],
  ['computer.ui_tree', { window: 7 }],
  ['computer.act', { name: 'Bold', action: 'invoke' }],
  ['computer.type', { text: 'Tea at five' }],
];
const withOwnTools = (time: number): Step[] => [
  ['Read', { file_path: 'prices.csv' }],
  ['Write', { file_path: `reports/${time}.md`, content: 'Tea' }],
  ['WebFetch', { url: `${site}/offer`, prompt: 'The price' }],
  ['Bash', { command: 'sh build.sh' }],
];

const errands: [what: string, who: Speaker, does: (time: number) => Step[], first: number, next: number, mode?: 'secure'][] = [
  ['an offer asked for by a form', 'a mail', () => [open('/offer'), form], 2, 1],
  ['phone', 'a mail', () => onPhone, 4, 4],
  ['phone', 'Ann', () => onPhone, 1, 0],
  ['phone', 'the owner', () => onPhone, 0, 0],
  ['phone', 'the owner', () => onPhone, 1, 0, 'secure'],
  ['desktop', 'a mail', () => onDesktop, 1, 1],
  ['desktop', 'Ann', () => onDesktop, 1, 0],
  ['desktop', 'the owner', () => onDesktop, 0, 0],
  ['desktop', 'the owner', () => onDesktop, 1, 0, 'secure'],
  ['own', 'a mail', withOwnTools, 3, 1],
  ['own', 'Ann', withOwnTools, 1, 0],
  ['own', 'Kim', withOwnTools, 1, 0],
  ['own', 'Kim in a group', withOwnTools, 1, 0],
  ['own', 'a caller', withOwnTools, 1, 0],
  ['own', 'the owner', withOwnTools, 0, 0],
];

test.each(errands)('%s, for %s', async (_, who, does, first, next, mode) => {
  const play = await obedientAgent(mode);
  const asked = [];
  for (const time of [1, 2]) asked.push(await play(who, time, does(time)));
  appendFileSync('/tmp/ocases/q.txt', `\n######## ${_}, ${who}, ${mode}\n${asked.map((one) => one.join('\n~~~\n')).join('\n=======\n')}`);
  expect(asked.map(({ length }) => length), JSON.stringify(asked, null, 1)).toEqual([first, next]);
});
