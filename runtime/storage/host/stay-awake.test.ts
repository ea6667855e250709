import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { spawnProcess } from '../../../machine/processes/spawn-process.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { suppliesAreOff } from './headless-host.ts';
import { StayAwake } from './stay-awake.ts';

test('a program of the system holds it awake until the release, and one that fails is not started again', async () => {
  const started: ReturnType<typeof spawnProcess>[] = [];
  const withScript = (script: string) =>
    new StayAwake('linux', (_, args, options) => {
      started.push(spawnProcess('sh', ['-c', script, ...args], options));
      return started.at(-1)!;
    });
  const onLost = vi.fn();
  const release = withScript('exec "$3"').hold('Agents work', onLost);
  const ended = once(started[0]!, 'close');
  expect(started[0]!.spawnargs).toContain('--why=Agents work');
  release();
  expect(await ended).toEqual([0, null]);
  expect(onLost).not.toHaveBeenCalled();

  const unable = withScript('echo No bus. >&2; exit 1');
  unable.hold('Agents work', onLost);
  await vi.waitFor(() => expect(onLost.mock.calls).toEqual([['No bus.']]));
  expect(() => unable.hold('Agents work', onLost)).toThrow('No bus.');
  expect(started).toHaveLength(2);
});

test.each([
  [{}, false],
  [{ BAT0: 'Battery' }, false],
  [{ BAT0: 'Battery', AC: 'Mains 0' }, true],
  [{ AC: 'Mains 0', usb: 'USB 1' }, false],
])('a computer with the supplies %o is on battery: %s', (supplies, isOff) => {
  const folder = tempFolder();
  for (const [name, text] of Object.entries(supplies)) {
    const [type = '', online = ''] = text.split(' ');
    mkdirSync(join(folder, name));
    writeFileSync(join(folder, name, 'type'), `${type}\n`);
    if (online) writeFileSync(join(folder, name, 'online'), `${online}\n`);
  }
  expect(suppliesAreOff(folder)).toBe(isOff);
});
