import { expect, test } from 'vitest';
import type { Agent } from '../records/agent.ts';
import type { Member } from '../records/conversation.ts';
import { chatTitleFor, titleFromLine } from './chat-title.ts';
import { calledAgent, mentionsIn } from './mentions.ts';
import { previewText } from './preview-text.ts';

test.each([
  ['\n## The **plan**\nmore', 'The plan'],
  ['1. `first` step', 'first step'],
  ['```ui\n{"type":"table","title":"Plan"}\n```\nText', '[Plan]'],
  ['```ui\n{"type":"choice","question":"Say \\"yes\\"\\nnow?"', '[Say "yes" now?]'],
  ['```ui\n{"type":"chart"}\n```', '[chart]'],
  ['```mermaid\ngraph TD\n```', '[diagram]'],
  ['```app title="Quiz"\n<p>\n```', '[Quiz]'],
  ['```js\nrun()\nstop()\n```', 'run()'],
  [' ', 'a.png, b.pdf'],
])('the preview of %j is %j', (text, preview) => {
  expect(previewText(text, [{ name: 'a.png' }, { name: 'b.pdf' }])).toBe(preview);
});

test.each([
  ['@ann marie and @Ann, @ANN', ['Ann Marie', 'Ann']],
  ['(@jorg)', ['Jörg']],
  ['write to bo@ann.example or @Anna or @Ann_', []],
  ['@李明请看', ['李明']],
  ['请＠李明和@Ann看一下', ['李明', 'Ann']],
  ['@민수가 보내고 @김민은', ['민수']],
  ["@ipek'e, @lukasz i @علياء", ['İpek', 'Łukasz']],
])('%j mentions %j', (text, ids) => {
  expect(
    mentionsIn(
      text,
      ['Ann', 'Ann Marie', 'Jörg', ' ', '李', '李明', '민수', '김미', 'İpek', 'Łukasz', 'علي'].map((name) => ({
        id: name,
        names: [name],
      })),
    ),
  ).toEqual(ids);
});

test.each([
  ['@Ida: water them', ['ida', 'other']],
  ['@ida (gardener): water them', ['other']],
  ['@Ida (Taxes) and @Bo', ['ida', 'bo']],
])('of namesakes, %j mentions %j', (text, ids) => {
  const team = [
    { id: 'ida', name: 'Ida', role: 'Taxes' },
    { id: 'other', name: 'Ida', role: 'Gardener' },
    { id: 'bo', name: 'Bo', role: '' },
  ];
  expect(mentionsIn(text, (team as Agent[]).map(calledAgent))).toEqual(ids);
});

test.each([
  ['Budget', 'Ann Bo', 'Ann', 'Budget · Bo'],
  ['Bo & Ann', 'Ann Bo', 'Ann', 'Bo'],
  ['Bo & Ann', 'Ann Bo', 'Cy', 'Ann & Bo'],
  ['', 'Ann Bo Cy', 'Ann', 'Bo, Cy'],
  ['Budget', 'Ann Bo Cy', 'Ann', 'Budget'],
])('%j with %s reads for %s as %j', (title, names, viewer, shown) => {
  const members = names.split(' ').map((memberId) => ({ memberId }) as Member);
  expect(chatTitleFor({ title, settings: {} }, members, viewer, (id) => id)).toBe(shown);
});

test.each([
  ['Hi! Can you book a table for six people on Friday night?', 'Hi! Can you book a table for six'],
  ['Use secret://abc for the shop', 'Use for the shop'],
  ['@Ben 👍 https://a.example', ''],
])('%j names its chat %j', (line, title) => {
  expect(titleFromLine(line)).toBe(title);
});
