import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { buildSync } from 'esbuild';
import { expect, it, onTestFinished } from 'vitest';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { EventBus } from '../event-bus.ts';
import { SettingsStore } from './settings-store.ts';

const open = (dataDir: string) => new SettingsStore({ dataDir, bus: new EventBus(), clock: new ManualClock() });

/** Builds a program that runs `body` with a `store` on the folder, its `bus`, and `say` for a line of output. */
function programOn(dataDir: string, body: string): string {
  const outfile = join(tempFolder(), 'program.mjs');
  const contents = `
    import { writeSync } from 'node:fs';
    import { EventBus } from '../event-bus.ts';
    import { SettingsStore } from './settings-store.ts';
    const say = (line) => writeSync(1, line + '\\n');
    const bus = new EventBus();
    const store = new SettingsStore({ dataDir: ${JSON.stringify(dataDir)}, bus, clock: Date });
    ${body}`;
  const stdin = { contents, resolveDir: import.meta.dirname };
  buildSync({ stdin, outfile, bundle: true, platform: 'node', format: 'esm' });
  return outfile;
}

it('a process killed while it writes leaves a whole file with every change it had confirmed', async () => {
  const dataDir = tempFolder();
  const program = programOn(
    dataDir,
    'for (let n = Number(store.get().profile.name) + 1; ; n++) say(store.update({ profile: { name: String(n) } }).profile.name);',
  );
  for (let round = 0; round < 15; round++) {
    const child = spawn(process.execPath, [program], { stdio: ['ignore', 'pipe', 'inherit'] });
    onTestFinished(() => void child.kill('SIGKILL'));
    let said = '';
    await once(
      child.stdout.on('data', (chunk) => (said += chunk)),
      'data',
    );
    // Only so that each round dies at another point of a write.
    await setTimeout(round);
    child.kill('SIGKILL');
    await once(child, 'close');

    const store = open(dataDir);
    const confirmed = Number(said.trim().split('\n').at(-1));
    expect(store.notice()).toBeUndefined();
    expect([confirmed, confirmed + 1]).toContain(Number(store.get().profile.name));
  }
}, 120_000);

it.skipIf(process.platform === 'win32')('a disk that fills up in mid-write fails the change and loses nothing', () => {
  const dataDir = tempFolder();
  const file = join(dataDir, 'settings.json');
  writeFileSync(file, '{ "profile": { "name": "Ada" }, "day": { "workEnd": "half" } }');
  open(dataDir).get();
  const before = readFileSync(file, 'utf8');
  const program = programOn(
    dataDir,
    `bus.onAny(say);
    try { store.update({ profile: { name: 'Eve' }, day: { bufferMin: 5 } }); } catch (error) { say(error.code + ': ' + error.message); }
    say(store.get().profile.name + ' ' + store.held());`,
  );
  // No file may grow beyond a few kilobytes, which is part of the way through settings.json.
  const said = execFileSync('sh', ['-c', 'ulimit -f 8; exec "$0" "$1"', process.execPath, program], {
    encoding: 'utf8',
  });
  expect(said).toEqual(expect.stringMatching(/^unavailable: The settings could not be saved\. .+\nAda day\n$/));
  expect(readFileSync(file, 'utf8')).toBe(before);
  expect(readdirSync(dataDir).sort()).toEqual(['settings.json', 'settings.schema.json']);
});
