import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { Downloads } from './downloads.ts';

function downloadsTo(workspace: () => string | undefined, site = () => 'photos.example', usedAt = () => 0) {
  return new Downloads({
    workspace,
    usedAt,
    isPersons: () => true,
    siteOf: site,
    reveal: async () => {},
    onChange() {},
    onEnd() {},
    log() {},
  });
}

test.each([
  ['the company has not started', () => undefined],
  ['its folder takes no file', () => '/dev/null'],
])('the person sees that a file was not saved while %s', (_, workspace) => {
  const downloads = downloadsTo(workspace);
  expect(downloads.begin('web-a', { name: 'a.txt', done: new Promise(() => {}) })).toBeUndefined();
  expect(downloads.of('web-a')).toMatchObject({ download: { name: 'a.txt', state: 'failed' } });
});

test('a page that saves files without end fills no disk, and saves again for the person’s next press or with their leave', () => {
  const workspace = tempFolder();
  let usedAt = 0;
  let site = 'photos.example';
  const downloads = downloadsTo(
    () => workspace,
    () => site,
    () => usedAt,
  );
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
