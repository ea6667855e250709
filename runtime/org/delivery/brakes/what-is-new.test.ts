import { expect, test } from 'vitest';
import { type DoneCall, newsOfCall, type Remembered } from './what-is-new.ts';

const write = (path: string, chars: number, append?: boolean): DoneCall => ({
  name: 'files.write',
  category: 'write_local',
  resource: path,
  args: { path, append, content: 'x'.repeat(chars) },
});
const edit = (old_string: string, new_string: string): DoneCall => ({
  name: 'Edit',
  own: true,
  args: { file_path: '/a.md', old_string, new_string },
});
const board = (content: string): DoneCall => ({ name: 'files.write', args: { path: 'board', content } });
const patch = (diff: string): DoneCall => ({ name: 'apply_patch', own: true, args: { files: ['/a.md'] }, diff });
const run = (command: string): DoneCall => ({ name: 'shell.exec', category: 'write_system', args: { command } });
const update = (args: object): DoneCall => ({
  name: 'tasks.update',
  category: 'think',
  resource: '1.1.5',
  args: { ...args },
});
const letter = (to: string, text: string): DoneCall => ({
  name: 'mail.send',
  category: 'write_system',
  args: { to, text },
});
const plan = (...done: boolean[]) => ({ plan: done.map((isDone, n) => ({ text: `Point ${n}`, done: isDone })) });

test.each<[string, string, DoneCall[]]>([
  [
    'a file, written anew in other words, and another one',
    'nt-n',
    [write('a', 900), write('a', 950), write('a', 900), write('b', 9)],
  ],
  ['a file that grows by a chapter each time', 'nnn', [write('a', 10), write('a', 2000, true), write('a', 4000)]],
  ['a file that grows line by line', 'nt----n', [write('a', 1), ...Array(6).fill(write('a', 250, true))]],
  ['a file that shrinks and grows again', 'nt-', [write('a', 5000), write('a', 10), write('a', 5000)]],
  ['a board on which every move is as long as the last', 'nttt-', ['e4', 'e5', 'd4', 'd5', 'd5'].map(board)],
  ['patches, told by what they changed', 'nt-', ['+a', '+b', '+b'].map(patch)],
  ['edits by a coding agent', 'ntn', [edit('a', 'b'), edit('b', 'a'), edit('', 'x'.repeat(2000))]],
  ['a step, done again', 'n-', [update({ status: 'done' }), update({ status: 'done' })]],
  [
    'the points of a plan',
    '-n-n',
    [plan(false, false), plan(true, false), plan(true, false), plan(true, true)].map(update),
  ],
  ['notes on a task', '--', [update({ notes: 'Tried 13 times' }), update({ notes: 'Tried 14 times' })]],
  ['a command, and the same again', 'n-n', [run('npm test'), run('npm test'), run('npm run build')]],
  [
    'a command that only writes other words',
    'ntt',
    [run("echo 'a b' > x"), run("echo 'c d' > x"), run('echo "e f" > x')],
  ],
  ['a text that a command writes', 'nt', [run('cat <<E > x\na\nE\nmake'), run('cat <<E > x\nb\nE\nmake')]],
  ['commands that look', '---', [run('ls -la | grep x'), run('cat a 2>&1 && date'), run("bash -lc 'git status'")]],
  [
    'letters to the same address',
    'n-n',
    [letter('a@b.c', 'Thank you!'), letter('a@b.c', 'No, you!'), letter('d@b.c', 'Hi')],
  ],
  [
    'talk, thoughts and looks',
    '---',
    [
      { name: 'chat.send', category: 'think' },
      { name: 'TodoWrite', own: true },
      { name: 'files.read', category: 'read' },
    ],
  ],
])('%s', (_, expected, calls) => {
  const before = new Map<string, Remembered>();
  expect(calls.map((call) => newsOfCall(call, before)?.[0] ?? '-').join('')).toBe(expected);
});
