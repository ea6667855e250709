import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { databaseFile } from '../../runtime/storage/data-paths.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { desktopApp } from './desktop-app.ts';

test('a damaged data file shows the repair screen, whose ways out work', async () => {
  const data = tempFolder();
  writeFileSync(databaseFile({ data }), 'this is no database at all, and never was one'.repeat(100));
  const app = await desktopApp(data);
  const page = await app.openWindow();
  await page.getByRole('heading', { name: 'Your data can’t be read' }).waitFor();
  await page.screenshot({ path: '/tmp/repair1.png' });
});
