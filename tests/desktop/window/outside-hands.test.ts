import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { tempFolder } from '../../support/temp-folder.ts';
import { playScreen } from './play-screen.ts';
import { openServedWindow } from './served-window.ts';

const page = 'app.app.invalid/index.html';

test('files come into the page by the dialog that it opens, and by a drop from another program', async () => {
  const { display, hands, press, drag } = await playScreen();
  const { gives } = await openServedWindow(display, {
    [page]: `<input type=file id=chooser style="position:fixed;inset:0 auto auto 0">
      <script>
        const got = [];
        const take = async (files) => { for (const file of files) got.push(file.name + ' ' + await file.text()); };
        chooser.oncancel = () => got.push('cancelled');
        ondragover = (event) => event.preventDefault();
        ondrop = (event) => { event.preventDefault(); take(event.dataTransfer.files); };
      </script>`,
  });
  const focused = () => hands('getwindowfocus', 'getwindowname');
  await expect
    .poll(() => {
      press(40, 10);
      return focused();
    })
    .toBe('Open File');
  await expect
    .poll(() => {
      if (focused() === 'Open File') hands('key', 'Escape');
      return gives('got');
    })
    .toContain('cancelled');

  const folder = tempFolder();
  writeFileSync(join(folder, 'plan.txt'), 'A');
  const env = { PATH: '/usr/bin:/bin', HOME: folder, DISPLAY: display };
  const files = spawn('zenity', ['--file-selection', '--title=Files', `--filename=${folder}/`], {
    env,
    stdio: 'ignore',
  });
  onTestFinished(() => void files.kill());
  await expect.poll(focused).toBe('Files');
  hands('getwindowfocus', 'windowmove', '0', '520');
  await expect
    .poll(async () => {
      const [, top = 0] = /Position: \d+,(\d+)/.exec(hands('getwindowfocus', 'getwindowgeometry')) ?? [];
      await drag([220, Number(top) + 83], [220, 250]);
      return gives('got');
    })
    .toContain('plan.txt A');
});

test('neither a link nor a frame takes the window, closes it or opens another', async () => {
  const { display, hands, press } = await playScreen();
  const { window, refused, gives } = await openServedWindow(display, {
    [page]: `<a target=_blank href="https://example.org/a" style="position:fixed;inset:0 auto auto 0">Somewhere else</a>
      <iframe sandbox="allow-scripts" src="https://app.ot-sandbox.invalid/x" style="position:fixed;inset:50px 0 0 0"></iframe>
      <script>const heard = []; onmessage = ({ data }) => heard.push(data);</script>`,
    'app.ot-sandbox.invalid/x': `<script>
      const tell = (event) => { event.stopImmediatePropagation(); parent.postMessage(event.key, '*'); };
      addEventListener('keyup', tell, true);
      addEventListener('keydown', (event) => event.stopImmediatePropagation(), true);
    </script>`,
  });
  await expect
    .poll(() => {
      press(20, 10);
      return refused;
    })
    .toContain('https://example.org/a');
  press(100, 120);
  for (const keys of ['ctrl+n', 'ctrl+shift+i', 'ctrl+w', 'ctrl+shift+w', 'F11']) hands('key', keys);
  await expect.poll(() => gives('heard')).toContain('F11');
  expect(window.state.destroyed).toBe(false);
  expect(hands('search', '--onlyvisible', '--class', 'chromium').split('\n')).toHaveLength(1);

  gives('heard.length = 0, location.href = URL.createObjectURL(new Blob(["Sign in again"], { type: "text/html" }))');
  await expect.poll(() => gives('location.protocol + typeof heard')).toBe('https:object');
});
