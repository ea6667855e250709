import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { Downloads } from './downloads.ts';

test('a page that saves files without end fills no disk, and saves again for the person’s next press', () => {
  const workspace = tempFolder();
  let usedAt = 0;
  const downloads = new Downloads({
    ...{ workspace: () => workspace, usedAt: () => usedAt },
    ...{ reveal: async () => {}, onChange() {}, log() {} },
  });
  const save = () => downloads.begin('web-a', { name: 'a.txt', done: new Promise(() => {}) });
  for (let times = 0; times < 200; times++) save();
  expect(readdirSync(join(workspace, 'downloads', 'personal')).length).toBeLessThan(50);
  expect(save()).toBeUndefined();
  usedAt = 1;
  expect(save()).toBeDefined();
});
