import { execFileSync } from 'node:child_process';
import { closeSync, openSync, rmSync, writeFileSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { currentSchema, writeSchemaVersion } from '../../../runtime/storage/data-file/schema-version.ts';
import { databaseFile } from '../../../runtime/storage/data-paths.ts';
import { Database } from '../../../runtime/storage/database.ts';
import { launchRuntime } from '../../support/runtime.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { playApp } from './play-app.ts';
import { playScreen } from './play-screen.ts';

type Played = Awaited<ReturnType<typeof playApp>>;
type Screen = Awaited<ReturnType<typeof playScreen>>;

/** As the person does, who sees where it is on the screen. */
async function press(name: string, app: Played, screen: Screen): Promise<void> {
  const [[x, y], [left = 0, top = 0]] = [await app.finds(name), screen.place()];
  screen.press(left + x, top + y);
}

test.each(['none', 'open'])(
  'data that does not open shows what can be done, with this keyring: %s',
  async (keyring) => {
    const screen = await playScreen();
    const runtime = await launchRuntime();
    const { data } = runtime;
    const { path } = await runtime.call('system.backup');
    await runtime.stop();
    const start = () => playApp(screen.display, { data, env: { TEST_KEYRING: keyring } });

    const newer = new Database(databaseFile({ data }));
    writeSchemaVersion(newer, currentSchema + 1);
    newer.close();
    const first = await start();
    await first.finds('A newer version has saved this data.');
    first.press('Quit');
    await first.ended;

    rmSync(join(data, 'boot.json'));
    writeFileSync(databaseFile({ data }), 'no database'.repeat(1000));
    const app = await start();
    await press('Restore my newest backup', app, screen);
    await press('Restore', app, screen);
    await app.sees('shows', 'nav[aria-label=Main]');
    expect((await app.call('system.restoreStatus')).last).toMatchObject({ ok: true, from: path });
  },
);

/** Only root may have a disk of its own. */
test.runIf(process.getuid?.() === 0)(
  'a full disk is called full, and the company goes on once there is room',
  async () => {
    const screen = await playScreen();
    const data = tempFolder();
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=400m', 'tmpfs', data]);
    onTestFinished(() => void execFileSync('umount', ['--lazy', data]));
    const start = () => playApp(screen.display, { data, home: tempFolder() });
    const before = await start();
    await before.call('settings.update', { profile: { name: 'Ada' } });
    before.press('Quit');
    await before.ended;

    const filling = join(data, 'filling');
    const file = openSync(filling, 'w');
    const fill = () => {
      while (attempt(() => writeSync(file, Buffer.alloc(4096))));
    };
    fill();
    // The browser removes files of its own when it ends, and when it starts.
    const refill = setInterval(fill, 20);
    onTestFinished(() => clearInterval(refill));
    const app = await start();
    await app.finds('Tamsel needs room to open your data');
    clearInterval(refill);
    closeSync(file);
    rmSync(filling);
    await press('Try again', app, screen);
    await app.sees('shows', 'nav[aria-label=Main]');
    expect((await app.call('settings.get')).profile?.name).toBe('Ada');
  },
);
