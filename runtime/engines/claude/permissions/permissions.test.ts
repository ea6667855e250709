import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { JsonObject } from '../../../../common/json.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { settled } from '../../../../tests/support/test-turns.ts';
import { claudePermissions, rawFileText } from './claude-permissions.ts';
import { permissionResponder } from './permission-responder.ts';
import { claudeStepFacts } from './step-facts.ts';

test.each([
  ['Grep', { pattern: 'a' }, '/work'],
  ['Read', { file_path: '~/.ssh/key' }, '/home/.ssh/key'],
  ['Glob', { pattern: '../up/*.ts', path: 'src' }, '/work/src/../up/'],
  ['NotebookEdit', { notebook_path: 'a.ipynb' }, '/work/a.ipynb'],
])('%s %j touches %s', (tool, input, path) => {
  expect(claudeStepFacts(tool, input, '', { cwd: '/work', home: '/home' }).paths).toEqual([path]);
});

test('leave to list a folder is none to search all below it', async () => {
  const { services, mara } = await testCompany();
  services.settings.update({ security: { mode: 'secure' } });
  const path = tempFolder();
  const call = toolsOf(services, mara);
  const listed = call('files.list', { path });
  services.security.answer((await vi.waitUntil(() => services.security.requests()[0])).id, 'once');
  await listed;
  const place = { cwd: '/work', home: '/home', agentId: mara, runId: call.turn.runId };
  const { answer } = claudePermissions({ gate: services.security, commandRefusal: () => undefined }, place);
  const input = { pattern: 'password', path };
  expect(await answer({ tool_name: 'Grep', input }, AbortSignal.abort())).toMatchObject({ behavior: 'deny' });
});

test('Write and Bash put no mask over the value in a file', async () => {
  const { services, mara } = await testCompany();
  await services.secrets.save({ id: 'db', label: 'DB', kind: 'password', value: 'correct-horse-battery' });
  const file_path = join(services.paths.workspace, '.env');
  writeFileSync(file_path, 'PASS=correct-horse-battery');
  const place = {
    cwd: services.paths.workspace,
    home: '/home',
    agentId: mara,
    runId: toolsOf(services, mara).turn.runId,
  };
  const { answer } = claudePermissions({ gate: services.security, commandRefusal: () => undefined }, place);
  const verdict = async (tool_name: string, input: JsonObject) =>
    (await answer({ tool_name, input }, new AbortController().signal)).behavior;
  expect(await verdict('Write', { file_path, content: 'PORT=80\nPASS=secret://db' })).toBe('deny');
  expect(await verdict('Bash', { command: 'echo PASS=secret://db > .env' })).toBe('deny');
  expect(await verdict('Write', { file_path, content: 'PORT=80\nPASS=correct-horse-battery' })).toBe('allow');
});

test('nobody is asked about a stored PDF, which Read could not show', async () => {
  const folder = join(tempFolder(), 'blobs/ab/cd');
  const file_path = join(folder, 'ab'.repeat(32));
  mkdirSync(folder, { recursive: true });
  writeFileSync(file_path, '%PDF-1.7');
  const place = { cwd: '/work', home: '/home', agentId: '1.1.2', runId: 'r1' };
  const { answer } = claudePermissions({ gate: {} as never, commandRefusal: () => undefined }, place);
  const request = { tool_name: 'Read', input: { file_path } };
  expect(await answer(request, new AbortController().signal)).toEqual({ behavior: 'deny', message: rawFileText });
});

test('a withdrawn request gets no answer, and a failing one a no', async () => {
  const write = vi.fn();
  const failOnAbort = (_: unknown, signal: AbortSignal) =>
    new Promise<never>((_resolve, reject) => signal.addEventListener('abort', reject));
  const turn = new AbortController();
  const take = permissionResponder(write, failOnAbort, turn.signal);
  for (const request_id of ['a', 'b'])
    take({ type: 'control_request', request_id, request: { subtype: 'can_use_tool' } });
  take({ type: 'control_cancel_request', request_id: 'a' });
  turn.abort();
  await settled();
  expect(write.mock.calls).toMatchObject([[{ response: { request_id: 'b', response: { behavior: 'deny' } } }]]);
});
