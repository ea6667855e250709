import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import type { RunItem } from '../../../common/records/run.ts';
import { lastWindow, RunSteps } from './run-steps.ts';
import { changedFiles } from './steps/changed-files.ts';
import { toolStepPhrase } from './tool-step-phrase.ts';

const item = (seq: number, kind: RunItem['kind'], data: JsonObject = {}): RunItem => ({
  id: `i${seq}`,
  runId: 'r',
  seq,
  kind,
  data,
  effectStatus: 'none',
  createdAt: 0,
});
const shown = ({ chunks }: RunSteps) =>
  chunks.value.flat().map(({ item, result }) => [item.seq, result?.seq].join(' ').trim());

test('a result joins its call, also when an id is used again, and a thought shows in its place once it has words', () => {
  const items = [
    item(1, 'reasoning', { summary: '' }),
    item(2, 'tool_call', { callId: 'a' }),
    item(3, 'tool_result', { callId: 'a' }),
    item(4, 'tool_result', { callId: 'lost' }),
    item(5, 'tool_call', { callId: 'a' }),
    item(6, 'tool_result', { callId: 'a' }),
    item(7, 'note', { answer: true, part: 2 }),
  ];
  const steps = new RunSteps();
  steps.putAll(items.toReversed());
  expect(shown(steps)).toEqual(['2 3', '4', '5 6']);
  steps.putAll(items);
  steps.put({ ...item(5, 'tool_call', { callId: 'a' }), effectStatus: 'confirmed' });
  steps.put(item(1, 'reasoning', { summary: 'Hm' }));
  expect(shown(steps)).toEqual(['1', '2 3', '4', '5 6']);
});

test('the pieces of a long answer show as one step, in whatever order they come', () => {
  const steps = new RunSteps();
  for (const part of [2, 1, 3]) steps.put(item(part, 'note', { answer: true, part, text: `${part}` }));
  expect(steps.chunks.value.flat().map((entry) => entry.item.data.text)).toEqual(['123']);
});

test('a change touches one chunk, and a window reaches across chunks', () => {
  const steps = new RunSteps();
  steps.putAll(Array.from({ length: 101 }, (_, n) => item(n + 1, 'tool_call', { callId: `c${n + 1}` })));
  const before = steps.chunks.value;
  steps.put(item(102, 'tool_result', { callId: 'c100' }));
  expect(steps.chunks.value.map((chunk, index) => chunk === before[index])).toEqual([true, false, true]);
  const { shown, hidden } = lastWindow(steps.chunks.value, 3);
  expect([hidden, ...shown.map(({ item }) => item.seq)]).toEqual([98, 99, 100, 101]);
});

test.each([
  ['Bash', { command: 'ls -l' }, 'Ran ls -l'],
  ['apply_patch', { files: ['a.ts', 'b.ts'] }, 'Edited a.ts, b.ts'],
  ['files.search', { path: '.', query: 'venue' }, 'Searched venue'],
  ['tasks.update', { title: 'Book it' }, 'Used tasks.update · Book it'],
])('a call of %s is put into words', (name, args, words) => {
  const { verb, target } = toolStepPhrase(name, args);
  expect(`${verb} ${target}`).toBe(words);
});

const patch = 'update /a.ts\n@@ -1,2 +1,2 @@\n one\n-two\n+2\nadd /b.ts\n-- a list';

test.each<[string, JsonObject, string, string[]]>([
  ['one place', { file_path: '/a', old_string: 'a\nb\nc\nd', new_string: 'a\nB\nc\nd\ne' }, '', ['/a -b +B +e']],
  [
    'several places',
    {
      file_path: '/a',
      edits: [
        { old_string: 'a', new_string: '' },
        { old_string: 'b', new_string: 'c' },
      ],
    },
    '',
    ['/a -a -b +c'],
  ],
  ['a whole file', { path: 'a.md', content: '# A\n\nb\n' }, 'Wrote a.md', ['a.md +# A + +b']],
  ['a patch', { files: ['/a.ts', '/b.ts'] }, patch, ['/a.ts -two +2', '/b.ts +-- a list']],
  ['bytes', { path: 'a.png', content: 'iVBO', base64: true }, '', []],
  ['nothing that is told', { paths: ['/a'] }, 'done', []],
])('the lines that a change takes out and puts in: %s', (_, args, output, expected) => {
  const told = changedFiles(args, output).map(({ path, lines }) =>
    [path, ...lines.map(({ mark, text }) => mark + text)].join(' '),
  );
  expect(told).toEqual(expected);
});
