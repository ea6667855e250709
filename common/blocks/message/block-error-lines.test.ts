import { expect, test } from 'vitest';
import { askHintText } from '../ask-rules.ts';
import { blockErrorLines } from './block-error-lines.ts';

const ui = (body: string) => `\n\`\`\`ui\n${body}\n\`\`\`\n`;
const line = (which: string, error: string) => `[ui-error block ${which}: ${error}] I send that block again, fixed.`;
const reason = 'r'.repeat(30);
const ask = (more: string) => ui(`{type: "yes_no", question: "Ship it now?", ${more}}`);
const hinted = [line('"Ship it now?" (1st block)', askHintText)];
const noOptions = '"options" missing in choice';

test.each<[string, string, string[]]>([
  ['a failed display block is not reported', ui('{type: "chart"}'), []],
  [
    'the id names a block first',
    ui('{type: "poll", task_id: "no", title: "T", \'id\': \'pick\'}'),
    [line('"pick" (1st block)', noOptions)],
  ],
  [
    'a long label is cut',
    ui(`{type: "poll", question: "${'q'.repeat(70)}"}`),
    [line(`"${'q'.repeat(59)}…" (1st block)`, noOptions)],
  ],
  [
    'unreadable JSON',
    ui('{type: "form", title: “What\'s up”, fields: oops}'),
    [line('"What\'s up" (1st block)', 'invalid JSON: unquoted text "oops" at position 43')],
  ],
  [
    'blocks without a label go by their place',
    ui(`${'{}'.repeat(11)}{type: "review"}${'{}'.repeat(9)}{type: "review"}`),
    ['12th', '22nd'].map((place) => line(`(${place} block, review)`, '"src" missing in review')),
  ],
  ['an ask answered in the chat needs no reason', ask(''), []],
  ['nor one kept off the list', ask('important: true, todo: false'), []],
  ['nor a timer', ui('{type: "timer", label: "Tea"}'), []],
  ['a to-do with a reason a character short', ask(`priority: "high", why: "${reason.slice(1)}"`), hinted],
  ['a to-do whose message gives the reason', reason + ask('todo: true'), []],
  ['a reason in the same chat tag', `<chat to="a">${ask('todo: true')}${reason}</chat>`, []],
  [
    'reasons that its reader will not see',
    `${reason}<CHAT to="a">${ask('todo: true')}</chat><chat to="b">${reason}</chat>`,
    hinted,
  ],
  [
    'a secret is always a to-do',
    reason + ui('{type: "form", title: "Key", fields: [{name: "k", kind: "token"}]}'),
    [line('"Key" (1st block)', askHintText)],
  ],
])('%s', (_, text, lines) => {
  expect(blockErrorLines(text)).toEqual(lines);
});
