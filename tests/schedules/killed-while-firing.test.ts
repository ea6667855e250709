import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, onTestFinished, test } from 'vitest';
import { databaseFile } from '../../runtime/storage/data-paths.ts';
import { Database } from '../../runtime/storage/database.ts';
import { projectDir } from '../../scripts/folders.ts';
import { tempFolder } from '../support/temp-folder.ts';

/** Bundled, because it is started some fifty times. */
async function buildDoomedClock(): Promise<string> {
  const folder = tempFolder();
  const outfile = join(folder, 'doomed-clock.mjs');
  const entryPoints = [join(projectDir, 'tests/schedules/doomed-clock.ts')];
  symlinkSync(join(projectDir, 'node_modules'), join(folder, 'node_modules'), 'junction');
  await build({ entryPoints, outfile, bundle: true, platform: 'node', format: 'esm', packages: 'external' });
  return outfile;
}

test('killed before each write in turn: no wake, reminder or message is lost, and none comes twice', {
  timeout: 300_000,
}, async () => {
  const [program, data] = [await buildDoomedClock(), tempFolder()];
  const lives: string[] = [];
  for (let killed = true; killed; ) {
    const life = String(lives.length + 1);
    const child = spawn(process.execPath, [program, data, join(projectDir, 'resources'), life]);
    const [errors, [code]] = await Promise.all([child.stderr.toArray(), once(child, 'exit')]);
    expect(errors.join('')).toBe('');
    killed = code !== 0;
    lives.push(life);
  }
  expect(lives.length).toBeGreaterThan(20);

  const db = new Database(databaseFile({ data }), { readonly: true });
  onTestFinished(() => db.close());
  const seen = (what: string) => db.all('SELECT life FROM seen WHERE what = ?', [what]).map(({ life }) => life);
  expect([seen('queued'), seen('finished'), seen('sent')]).toEqual([lives, lives, lives]);
  expect(db.all('SELECT id FROM wakes UNION SELECT id FROM schedules WHERE active = 1 OR runs <> 1')).toEqual([]);
});
