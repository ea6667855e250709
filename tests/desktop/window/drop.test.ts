import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { tempFolder } from '../../support/temp-folder.ts';
import { playScreen } from './play-screen.ts';
import { openServedWindow } from './served-window.ts';

test('a file that is dragged from another program lands in the page, and so does what is typed next', async () => {
  const { display, hands, drag } = await playScreen();
  const { gives } = await openServedWindow(display, {
    'app.app.invalid/index.html': `<input autofocus><script>
      const got = [];
      ondragover = (event) => event.preventDefault();
      ondrop = async (event) => {
        event.preventDefault();
        for (const file of event.dataTransfer.files) got.push(file.name + ' ' + (await file.text()));
      };
    </script>`,
  });
  const folder = tempFolder();
  writeFileSync(join(folder, 'plan.txt'), 'A');
  const env = { PATH: '/usr/bin:/bin', HOME: folder, DISPLAY: display };
  const chooser = ['--file-selection', '--title=Files', `--filename=${folder}/`];
  const files = spawn('zenity', chooser, { env, stdio: 'ignore' });
  onTestFinished(() => void files.kill());
  await expect.poll(() => hands('getwindowfocus', 'getwindowname')).toBe('Files');
  hands('getwindowfocus', 'windowmove', '0', '520');
  await expect
    .poll(async () => {
      await drag([220, 623], [220, 250]);
      return gives('got');
    })
    .toContain('plan.txt A');
  await expect.poll(() => hands('getwindowfocus', 'getwindowname')).not.toBe('Files');
  hands('type', 'see this');
  await expect.poll(() => gives('document.activeElement.value')).toBe('see this');
});
