import { execSync } from 'node:child_process';
import { test } from 'vitest';
import { testCompany } from '../../tests/support/test-company.ts';
import { writeBackup } from './write-backup.ts';

test('x', async () => {
  const { services } = await testCompany();
  const { paths, log, clock } = services;
  const b = await writeBackup({ paths, log, now: clock.now() });
  console.log(b, execSync(`find ${paths.data} | sort | head -150`).toString());
});
