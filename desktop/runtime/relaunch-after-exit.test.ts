import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { relaunchAfterExit } from './relaunch-after-exit.ts';

test('the app starts again with its words, and not beside the one that still runs', async () => {
  const started = join(tempFolder(), 'started');
  const old = spawn('/bin/sleep', ['0.5']);
  const program =
    'kill -0 "$1" 2>/dev/null && still=" beside the old one"; echo "$2$still" > "$3.part"; mv "$3.part" "$3"';
  const words = ['-c', program, 'app', String(old.pid), "it's; here", started];
  relaunchAfterExit({ platform: 'linux', pid: Number(old.pid), execPath: '/bin/sh', args: words });
  await expect.poll(() => existsSync(started)).toBe(true);
  expect(readFileSync(started, 'utf8')).toBe("it's; here\n");
});
