import { existsSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { seriousProblems } from '../page/accessibility.ts';
import { emptyMachine } from '../support/empty-machine.ts';
import { writeFiles } from '../support/folder-files.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { desktopApp } from './desktop-app.ts';

test('an agents’ folder that is gone is asked for, and its files are found where it is now', async () => {
  const [data, home, disk] = [tempFolder(), tempFolder(), tempFolder()];
  const start = () => desktopApp(data, {}, undefined, { workspaceDir: undefined, outside: emptyMachine(home) });
  const [folder, moved] = [join(home, 'Ostrel'), join(disk, 'Files of the firm')];
  const before = await start();
  writeFiles(folder, { 'plan.md': 'By train' });
  await before.quit();
  renameSync(folder, moved);

  const app = await start();
  const page = await app.openWindow();
  await page.addInitScript((path) => {
    Object.assign(globalThis.ostrel ?? {}, { files: { pickFolder: async () => path } });
  }, moved);
  await page.reload();
  await page.getByRole('heading', { name: 'Your agents’ folder is missing' }).waitFor();
  await page.getByText(`${folder} is missing.`).waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  expect(await page.getByRole('button').allTextContents()).toEqual([
    'Try again',
    'Choose it…',
    'Make an empty one',
    'More…',
  ]);
  expect(existsSync(folder)).toBe(false);

  await page.getByRole('button', { name: 'Choose it…' }).click();
  await page.getByRole('navigation', { name: 'Main' }).waitFor();
  expect(await app.call('files.readPath', { path: join(folder, 'plan.md') })).toMatchObject({ text: 'By train' });
  expect(existsSync(folder)).toBe(false);
});
