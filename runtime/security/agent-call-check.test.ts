import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../common/json.ts';
import { callers } from '../../tests/support/call-method.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { testServices } from '../../tests/support/test-services.ts';
import type { CheckedCall } from './agent-call-check.ts';
import { agentCallCheck } from './agent-call-check.ts';
import { type AgentNeed, switchUnlessSelf } from './agent-need.ts';

/** Kim declines whatever she is asked. */
async function company(security: JsonObject) {
  const services = await testServices();
  services.bus.on('task.upserted', () => queueMicrotask(declineAll));
  const declineAll = () => {
    for (const { id } of services.security.requests()) services.security.answer(id, 'decline');
  };
  services.settings.update({ profile: { name: 'Kim' }, security });
  const scope = callers.agent('a1');
  const outcome = (need: AgentNeed, params: JsonObject = {}, method = 'x.y') =>
    agentCallCheck(method, need, params, { scope, services } as unknown as CheckedCall).then(
      () => 'passes',
      (error) => error.message.replace(/^.* Kim declined "(.*?)".*/, 'asked: $1'),
    );
  return { settings: services.settings, paths: services.paths, outcome };
}

test('in Trust AI mode only the switches for publishing and messages still ask', async () => {
  const { outcome } = await company({ mode: 'trust', setup: 'ask', write: 'chosen', message: 'ask' });
  for (const need of ['setup', 'write', 'publish', 'person-secure'] as const)
    expect(await outcome(need)).toBe('passes');
  expect(await outcome('message')).toBe('asked: ot x.y');
  expect(await outcome('person')).toMatch(/^x\.y is Kim's own step/);
});

test('in Secure mode a path is judged by where it really leads', async () => {
  const released = tempFolder();
  const { paths, outcome } = await company({ mode: 'secure', writeFolders: [released] });
  const inData = (path: string) => join(paths.data, path);
  mkdirSync(inData('security'), { recursive: true });
  symlinkSync(inData('security'), join(paths.workspace, 'link'));
  const cases: [capability: 'read' | 'write', path: string, outcome: RegExp][] = [
    ['write', 'notes/new.md', /^passes/],
    ['write', join(released, 'a'), /^passes/],
    ['write', inData('agents/a1/notes.md'), /^passes/],
    ['write', `${released}-other/a`, /^asked/],
    ['write', inData('agents/a2/SYSTEM.md'), /^asked/],
    ['write', 'skills/s.md', /^asked: ot x.y skills\/s.md/],
    ['write', '../settings.json', /^asked/],
    [
      'write',
      'link/trust/general.md',
      /^BLOCKED – not executed\. Tamsel's security setup .* is Kim's and stays closed/,
    ],
    ['read', 'link/trust/general.md', /^passes/],
    ['read', inData('secrets/a'), /^asked/],
    ['read', inData('runtime.json'), /^asked/],
  ];
  for (const [capability, path, expected] of cases)
    expect(await outcome(() => ({ capability, path })), path).toMatch(expected);
});

test('an agent needs no switch for itself', async () => {
  const { outcome } = await company({ mode: 'secure' });
  const need = switchUnlessSelf('setup');
  expect(await outcome(need, { agentId: 'a1' })).toBe('passes');
  expect(await outcome(need, { id: 'a2', agentId: 'a1' })).toBe('asked: ot x.y');
});

test('another company’s tool calls come from its runtime, never from an agent', async () => {
  const { outcome } = await company({ mode: 'secure' });
  expect(await outcome('open', {}, 'companies.tool')).toMatch(/^companies\.tool carries/);
});

test('an agent that lets out more money or words than the person has allowed asks, by whatever door', async () => {
  const { settings, paths, outcome } = await company({ mode: 'trust', money: 'ask' });
  const write = (text: string) => ({ path: join(paths.data, 'settings.json'), text });
  const off = { library: { publish: false }, usage: { count: false } };
  const cases: [method: string, params: JsonObject, asks: boolean][] = [
    ['settings.update', off, false],
    ['settings.update', { library: { publish: true } }, false],
    ['settings.update', { routing: { allowPaidFallback: true } }, true],
    ['models.setUse', { use: 'voice', value: 'openai:realtime' }, true],
    ['models.setUse', { use: 'image', value: 'auto' }, false],
    ['files.writePath', write(JSON.stringify({ routing: { allowPaidFallback: true } })), true],
  ];
  const decide = async (some: typeof cases) => {
    for (const [method, params, asks] of some)
      expect(await outcome('setup', params, method), JSON.stringify(params)).toMatch(asks ? /^asked/ : /^passes/);
  };
  await decide(cases);
  settings.update({ ...off, security: { money: 'yes' } });
  await decide([
    ['settings.update', { routing: { allowPaidFallback: true } }, false],
    ['settings.update', { library: { publish: null } }, true],
    ['files.writePath', write(JSON.stringify(off)), false],
    ['files.writePath', write('{}'), true],
    // What the app reads past, an editor may have put there.
    ['files.writePath', write('\uFEFF\u00A0{}'), true],
  ]);
  settings.update({ security: { mode: 'secure', setup: 'yes' } });
  await decide([
    ['settings.update', { preferences: { theme: 'dark' } }, false],
    ['settings.update', { routing: { allowPaidFallback: true } }, true],
  ]);
});
