import { existsSync, mkdirSync, realpathSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { noteOpened } from '../../../machine/companies/opened-companies.ts';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { FakeServices } from '../../platform/fake/fake-services.ts';
import type { Run } from '../start-app.ts';
import { askForLostCompany } from './ask-for-lost-company.ts';

test('a company’s folder that was opened before and is gone is asked for', async () => {
  const [home, disk] = [tempFolder(), tempFolder()];
  vi.stubEnv('HOME', home);
  // What lies among the system's temporary files is not missed.
  vi.stubEnv('TMPDIR', join(home, 'tmp'));
  onTestFinished(() => void vi.unstubAllEnvs());
  const [folder, moved] = [join(home, 'Firm'), join(disk, 'Firm of before')];
  const services = new FakeServices();
  const start = (dataDir: string, background = false) => {
    const shell = { services, close: async () => {} };
    const run = { start: { env: {}, openShell: async () => shell }, given: { background }, place: { dataDir } };
    return askForLostCompany(run as unknown as Run);
  };
  expect(await start(folder)).toBe(true);
  writeFiles(folder, { 'ostrel.db': '' });
  noteOpened(folder, { platform: process.platform, env: {}, home });
  expect(await start(folder)).toBe(true);
  expect(services.asked).toEqual([]);

  renameSync(folder, moved);
  await expect(start(folder, true)).rejects.toThrow(`folder is missing: ${folder}`);
  services.answers.push('Quit');
  expect(await start(folder)).toBe(false);
  expect(existsSync(folder)).toBe(false);
  const choose = vi.spyOn(services.dialogs, 'choose').mockResolvedValueOnce([disk]).mockResolvedValueOnce([moved]);
  services.answers.push('Choose it…', 'Choose it…');
  expect(await start(folder)).toBe(true);
  expect(choose).toHaveBeenCalledTimes(2);
  expect(services.asked.at(-1)?.detail).toContain(`There is no company in ${disk}.`);
  expect(realpathSync(folder)).toBe(realpathSync(moved));

  rmSync(moved, { recursive: true });
  services.answers.push('Begin a new company');
  expect(await start(folder)).toBe(true);
  mkdirSync(folder);
  rmSync(folder, { recursive: true });
  expect(await start(folder)).toBe(true);
  expect(services.asked).toHaveLength(4);
});
