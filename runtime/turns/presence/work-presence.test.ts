import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';

test('colleagues hear of the files that an agent writes, and not of those that it only lists', async () => {
  const { services, mara } = await testCompany();
  const { ledger } = services.workPresence;
  const call = toolsOf(services, mara);
  await call('files.list', {});
  expect(ledger.touchedBy(mara)).toEqual([]);
  await call('files.write', { path: 'plan.md', content: 'One.' });
  const file = join(realpathSync(services.paths.workspace), 'plan.md');
  expect(ledger.recentChanges('1.1.9')).toMatchObject([{ agentId: mara, file }]);
});
