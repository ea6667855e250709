import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { AppCommand } from './app-command.ts';
import { markRemoved } from './companies/removal-mark.ts';
import { startApp } from './start-app.ts';

test('a person who opens a removed company gets another one, and the system none', async () => {
  const parent = tempFolder();
  const first = join(parent, 'Tamsel');
  mkdirSync(join(parent, 'Tamsel Companies', 'studio'), { recursive: true });
  markRemoved(first, '');
  const start = vi.spyOn(AppCommand.prototype, 'start').mockResolvedValue();
  onTestFinished(() => start.mockRestore());
  const open = (...words: string[]) =>
    startApp({
      args: [`--data=${first}`, ...words],
      env: {},
      appDir: parent,
      script: '',
      hasScreen: async () => true,
      openShell: () => Promise.reject(new Error('No window is wanted.')),
    });
  await open('--background', '--launcher');
  expect(start).not.toHaveBeenCalled();
  await open();
  expect(start.mock.calls).toEqual([['studio']]);
  expect(existsSync(join(first, 'run-state.json'))).toBe(false);
});
