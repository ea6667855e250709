import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { LinuxShell } from '../../../desktop/platform/linux/linux-shell.ts';
import { Desk } from '../../../desktop/platform/x11/desk.ts';
import { mayOpen } from '../../../desktop/window/where-to.ts';
import { distDir } from '../../../scripts/folders.ts';
import { emptyEnvironment } from '../../support/empty-machine.ts';
import { standInPrograms } from '../../support/stand-in-programs.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { playScreen } from './play-screen.ts';
import { plainWindow } from './served-window.ts';

test('two screens that number the same names differently are not mixed up', async () => {
  const connect = async () => {
    const desk = await Desk.connect((await playScreen()).display);
    onTestFinished(() => desk.close());
    return desk;
  };
  const [one, other] = [await connect(), await connect()];
  await one.atom('TAMSEL_FIRST');
  await other.atom('TAMSEL_SECOND');
  expect(await other.ask('GetAtomName', await other.atom('TAMSEL_FIRST'))).toBe('TAMSEL_FIRST');

  // What a timer still asks for while the app ends.
  one.close();
  one.do('RaiseWindow', one.root);
  await expect(one.settled()).rejects.toThrow('closed');
});

test('an app that ends while its browser hangs leaves no browser behind', async () => {
  const folder = tempFolder();
  const programs = standInPrograms({ chromium: 'exec sleep 600' });
  const env = emptyEnvironment(folder, { DISPLAY: (await playScreen()).display, PATH: `${programs}:/usr/bin:/bin` });
  const shell = new LinuxShell({
    env,
    profile: join(folder, 'browser'),
    pageScripts: join(distDir, 'desktop', 'page'),
  });
  const { pipe } = await shell.startBrowser();
  const desktopApi = {
    desktopApi: '',
    mayOpen,
    refused() {},
    serve: async () => ({ status: 404, headers: {}, body: '' }),
  };
  const opening = shell.openWindow({ ...plainWindow, ...desktopApi }).catch((error) => error.message);
  await shell.close();
  expect(await opening).toBe('The browser ended before its window was there.');
  expect(() => process.kill(pipe.pid ?? 0, 0)).toThrow('ESRCH');
});
