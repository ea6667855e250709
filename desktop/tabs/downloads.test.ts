import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { Downloads } from './downloads.ts';

test('a page that saves files without end fills no disk, and saves again for the person’s next press or with their leave', () => {
  const workspace = tempFolder();
  let usedAt = 0;
  let site = 'photos.example';
  const downloads = new Downloads({
    workspace: () => workspace,
    usedAt: () => usedAt,
    isPersons: () => true,
    siteOf: () => site,
    reveal: async () => {},
    onChange() {},
    log() {},
  });
  const save = () => downloads.begin('web-a', { name: 'a.txt', done: new Promise(() => {}) });
  for (let times = 0; times < 200; times++) save();
  expect(readdirSync(join(workspace, 'downloads', 'personal')).length).toBeLessThan(50);
  expect(save()).toBeUndefined();
  usedAt = 1;
  expect(save()).toBeDefined();

  const saved = () => Array.from({ length: 60 }, save).filter(Boolean).length;
  expect(downloads.of('web-a')).toMatchObject({ refusedSite: site });
  downloads.allow('web-a');
  expect([saved(), downloads.of('web-a').refusedSite]).toEqual([60, undefined]);
  site = 'other.example';
  expect(saved()).toBeLessThan(60);
});
