import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { testServices } from '../../../tests/support/test-services.ts';

test('the list of agents follows the team, with one write for a burst of changes', async () => {
  const { services, mara, ben, ida } = await testCompany();
  const { rootMaps, agents, paths } = services;
  const list = () => readFileSync(join(paths.data, 'agents/README.md'), 'utf8');
  useFakeTimers();
  rootMaps.start();
  expect(list()).not.toContain('## Archived');
  const writes = vi.spyOn(rootMaps, 'writeAgents');
  agents.update(mara, { name: 'M|ara', role: 'Lead' });
  agents.update(ben, { role: 'Books' });
  agents.archive(ida);
  vi.advanceTimersByTime(1000);
  expect(writes).toHaveBeenCalledOnce();
  expect(list()).toContain(`| M\\|ara | ${mara}/ | Lead | The person |\n`);
  expect(list()).toContain(`| Ben | ${ben}/ | Books | M\\|ara |\n`);
  expect(list()).toMatch(/## Archived\n\n.+Reported to.+\n.+\n\| Ida .+\n$/);
});

test('a map is written only when the file differs', async () => {
  const { rootMaps, paths } = await testServices();
  rootMaps.start();
  expect([rootMaps.writeRoot(), rootMaps.writeAgents()]).toEqual([false, false]);
  writeFileSync(join(paths.data, 'README.md'), 'Scribbled.');
  expect(rootMaps.writeRoot()).toBe(true);
});
