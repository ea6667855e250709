import { expect, test } from 'vitest';
import { blockErrorLines } from './block-error-lines.ts';

const ui = (body: string) => `\n\`\`\`ui\n${body}\n\`\`\`\n`;
const line = (which: string, error: string) => `[ui-error block ${which}: ${error}] I send that block again, fixed.`;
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
  [
    'a number that may be either of two',
    ui(
      '{type: "tabs", tabs: [{label: "May", blocks: [{type: "chart", kind: "bar", data: [{on: "1 May", sold: "1,250"}]}]}]}',
    ) + ui('{type: "approve", id: "trip", action: "Book it", amount: "$12,000"}'),
    [
      line('(1st block, tabs)', '"1,250" may be 1250 or 1,25: I write the one that I mean'),
      line('"trip" (2nd block)', '"12,000" may be 12000 or 12: I write the one that I mean'),
    ],
  ],
  [
    'options that find no room',
    ui('{type: "choice", id: "day", question: "Which day?", options: "1|2|3|4|5|6|7|8|9|10|11|12"}'),
    ['[ui-note block "day" (1st block): only 8 of 12 options are shown: a form with a select field takes them all]'],
  ],
  ['a short ask without a reason', ui('{type: "yes_no", question: "Ship it?", important: true}'), []],
])('%s', (_, text, lines) => {
  expect(blockErrorLines(text)).toEqual(lines);
});
