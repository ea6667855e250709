import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Agent } from '../common/records/agent.ts';
import type { Person } from '../common/records/person.ts';
import { colleagueToken } from './support/colleague.ts';
import { crashAndRestart, launchRuntime } from './support/runtime.ts';

test('a hire and its instructions, edited by hand, outlast a crash', async () => {
  const runtime = await launchRuntime();
  const page = await runtime.connect();
  await page.subscribe('org', 'system');
  const [manager] = await page.call<Agent[]>('agents.list');
  const ida = await page.call<Agent>('agents.create', { template: 'researcher', managerId: manager!.id });
  await expect.poll(() => page.heard('agent.upserted')).toEqual([ida]);

  writeFileSync(join(runtime.data, 'agents', ida.id, 'SYSTEM.md'), 'By hand.\n');
  await expect.poll(() => page.heard('agentCore.changed')).toContainEqual({ agentId: ida.id });

  const again = await crashAndRestart(runtime);
  expect(await again.call('agents.org')).toEqual([{ agent: manager, reports: [{ agent: ida, reports: [] }] }]);
  expect(await again.call('agents.instructions', { id: ida.id })).toEqual({ text: 'By hand.' });
});

test("a colleague's token opens the company until their access is ended, which also cuts their connection", async () => {
  const runtime = await launchRuntime();
  const { id } = await runtime.call<Person>('people.save', { name: 'Pia' });
  const token = colleagueToken(runtime, id);

  const pia = await runtime.connect({ token });
  expect(await pia.call('people.list')).toMatchObject([{ id: 'owner' }, { id: 'human', name: 'Pia' }]);
  await runtime.call('people.revoke', { id });
  await pia.closed;
  await expect(runtime.call('people.list', {}, token)).rejects.toThrow();
  expect(runtime.problems()).toEqual([]);
});
