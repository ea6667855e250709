import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { resourcesDir } from '../../../scripts/folders.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { migrateLegacySecurity } from './migrate-legacy-security.ts';
import { pathsIn } from './released-folders.ts';

test.each([
  [' C:\\Work and D:\\Data.', ['C:\\Work', 'D:\\Data']],
  [' "/srv/my files/", (/opt/x); \\\\nas\\share oder E:/.', ['/srv/my files', '/opt/x', '\\\\nas\\share', 'E:/']],
  [' none, see https://example.org/a', []],
])('released folders in %j', (list, folders) => {
  expect(pathsIn(list)).toEqual(folders);
});

test('a careful profile becomes a security section and texts, once, with a copy of the old file', () => {
  const data = tempFolder();
  const read = (path: string) => readFileSync(join(data, path), 'utf8');
  const forEveryAgent = `Be brief.\r\nI don't solve "I'm not a robot" checks (CAPTCHAs).`;
  const old = `// mine\n${JSON.stringify({ profile: { name: 'Kim', pcAccess: 'careful', forEveryAgent } })}`;
  mkdirSync(join(data, 'agents/a1'), { recursive: true });
  writeFileSync(join(data, 'agents/a1/SYSTEM.md'), 'Released folders: C:\\Work and D:\\Data.\nMore: /tmp');
  // The second round is the start after one that was cut off before settings.json was written.
  for (let round = 0; round < 2; round++) {
    writeFileSync(join(data, 'settings.json'), old);
    migrateLegacySecurity({ data, resources: resourcesDir }, memoryLog());
  }
  expect(JSON.parse(read('settings.json'))).toEqual({
    profile: { name: 'Kim' },
    security: { mode: 'trust', write: 'chosen', writeFolders: ['C:\\Work', 'D:\\Data'] },
  });
  expect(read('backups/pre-upgrade/legacy-security-settings.jsonc')).toBe(old);
  expect(read('security/secure/general.md')).toMatch(/I tell Kim\.\n\nBe brief\.\n$/);
  expect(read('security/trust/general.md')).toMatch(/Kim\.\n\nBe brief\.\n\nI can .* folders: C:\\Work, D:\\Data\.\n$/);
});
