import { expect, test } from 'vitest';
import type { HistoryItem } from '../../contract/session-requests.ts';
import type { ReplayTarget } from './map-native-call.ts';
import { nativeCallReaders } from './map-native-call.ts';
import { replaySteps } from './replay-steps.ts';

const target: ReplayTarget = { engine: 'codex', accountId: 'a', model: 'gpt-5.5', toolNames: ['files.read'] };
const called = (itemId: string, name: string, args = {}, own = true): HistoryItem => ({
  itemId,
  kind: 't',
  role: 'tool',
  text: '',
  call: { name, args, callId: 'X', output: '', own },
});

test.each([
  ['Glob', { pattern: 'src/**/*.ts', path: '/repo/' }, { query: '*.ts', path: '/repo/src', content: false }],
  ['Glob', { pattern: 'C:\\x\\*.ts', path: '/repo' }, { query: '*.ts', path: 'C:/x' }],
  ['Glob', { pattern: 'src/*/a.ts' }, undefined],
  ['Grep', { pattern: 'a\\(b' }, { query: 'a(b', content: true }],
  ['Grep', { pattern: 'a.*b' }, undefined],
  ['Read', { file_path: 'a.txt', offset: 0, limit: 5 }, { fromLine: undefined, lines: 5 }],
  ['Read', { file_path: 'a.PNG' }, undefined],
  ['MultiEdit', { edits: [{ old_string: 'a', new_string: 'b' }, { new_string: 'c' }] }, { body: '-a\n+b\n@@\n+c' }],
  ['shell', { command: ['/bin/bash', '-lc', "echo 'a b'"] }, { shell: 'bash', command: "echo 'a b'" }],
  ['shell', { command: 'PWSH.exe -Command "Get-Item \\"a\\"" b' }, { shell: 'powershell', command: 'Get-Item "a" b' }],
  ['shell', { command: 'sh -c "open' }, { shell: 'direct', command: 'sh -c "open' }],
])('%s %j is read', (name, args, action) => {
  expect(nativeCallReaders.get(name)?.read(args)).toEqual(action && expect.objectContaining(action));
});

test('a call is replayed only under a tool that the new session has', () => {
  const items = [
    called('t1', 'Bash'),
    called('t2', 'shell'),
    called('t3', 'Read', { file_path: 'a.txt' }),
    called('t4', 'chat.list', {}, false),
    called('t5', 'Grep', { pattern: 'word' }),
  ];
  expect(replaySteps(items, target)).toMatchObject([
    { role: 'user', text: expect.stringContaining('omitted: 2.') },
    { as: 'hub', name: 'files.read', args: { path: 'a.txt' }, callId: 'X', output: 'ok' },
    { as: 'hub', name: 'chat.list', callId: 'X_t4' },
    { role: 'user', text: expect.stringContaining('not replayable here – Grep') },
  ]);
  expect(replaySteps(items, { ...target, engine: 'claude' })[1]).toMatchObject({ as: 'native', name: 'Read' });
});

test.each([
  ['a', 'openai/GPT-5.5-mini[1m]', 1],
  ['b', 'gpt-5.5', 0],
  ['a', 'gpt-6', 0],
])('reasoning of the account %s and the model %s gives %i steps', (accountId, model, steps) => {
  const origin = { engine: 'codex', accountId, model };
  const item: HistoryItem = {
    itemId: 'r1',
    kind: 'r',
    role: 'assistant',
    text: '',
    reasoning: { signature: 's' },
    origin,
  };
  expect(replaySteps([item], target)).toHaveLength(steps);
});
