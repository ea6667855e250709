import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { settingRows } from './setting-rows.ts';

test('each setting with a row has it on its page', () => {
  const missing = settingRows.filter(({ setting, page }) => !labelsOn(page).includes(`'${setting}'`));
  expect(missing).toEqual([]);
});

function labelsOn(page: string): string {
  const folder = join(import.meta.dirname, page);
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.tsx'));
  const calls = files.flatMap((name) => readFileSync(join(folder, name), 'utf8').match(/settingLabel\([^)]*\)/g) ?? []);
  return calls.join();
}
