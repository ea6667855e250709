import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../support/temp-folder.ts';
import { playScreen } from './play-screen.ts';
import { openServedWindow } from './served-window.ts';

const page = 'app.app.invalid/index.html';

test('a browser that dies as its window opens gets a successor', async () => {
  const { display } = await playScreen();
  const folder = tempFolder();
  const once = `#!/bin/sh\nmkdir ${folder}/died 2>/dev/null && exit 1\nexec /usr/bin/chromium "$@"\n`;
  writeFileSync(join(folder, 'chromium'), once, { mode: 0o755 });
  const { gives } = await openServedWindow(display, { [page]: 'Here' }, { PATH: `${folder}:/usr/bin:/bin` });
  await expect.poll(() => gives('document.body.textContent')).toBe('Here');
});

test('a page’s dialog for files is a window that the person sees and uses', async () => {
  const { display, hands, press } = await playScreen();
  const { gives } = await openServedWindow(display, {
    [page]: `<label style="position:fixed;inset:0"><input type=file id=chooser></label>
      <script>
        const got = [];
        chooser.oncancel = () => got.push('cancelled');
      </script>`,
  });
  const focused = () => hands('getwindowfocus', 'getwindowname');
  await expect
    .poll(() => {
      press(100, 100);
      return focused();
    })
    .toBe('Open File');
  await expect
    .poll(() => {
      if (focused() === 'Open File') hands('key', 'Escape');
      return gives('got');
    })
    .toContain('cancelled');
});

test('a press into the window goes through, and the mouse on, while the app’s process is busy', async () => {
  const { display, hands, press } = await playScreen();
  const { gives } = await openServedWindow(display, {
    [page]: '<script>onclick = () => (document.title += "!")</script>',
  });
  await expect
    .poll(() => {
      press(300, 200);
      return gives('document.title');
    })
    .toContain('!');
  // No line of this process runs until the hands are done.
  const after = hands(...'mousemove 300 200 click 1 sleep 0.2 mousemove 500 400 sleep 0.2 getmouselocation'.split(' '));
  expect(after).toContain('x:500 y:400');
});

test('the window moves when its header line is pulled', async () => {
  const { display, drag, place } = await playScreen();
  const { window } = await openServedWindow(display, { [page]: '<p>Here' });
  window.setButtons?.({ symbols: '#ffffff', height: 47 });
  await expect
    .poll(async () => {
      const [left = 0, top = 0] = place();
      await drag([left + 300, top + 10], [left + 360, top + 50]);
      return (place()[0] ?? 0) - left;
    })
    .toBeGreaterThan(0);
});

test('neither a link nor a frame takes the window, closes it or opens another', async () => {
  const { display, hands, press } = await playScreen();
  const { window, refused, gives } = await openServedWindow(display, {
    [page]: `<a target=_blank href="https://example.org/a" style="position:fixed;inset:0 0 auto 0;height:80px">Somewhere else</a>
      <iframe sandbox="allow-scripts" src="https://app.ot-sandbox.invalid/x" style="position:fixed;inset:80px 0 0 0"></iframe>
      <script>const heard = []; onmessage = ({ data }) => heard.push(data);</script>`,
    'app.ot-sandbox.invalid/x': `<script>
      const tell = (event) => { event.stopImmediatePropagation(); parent.postMessage(event.key, '*'); };
      addEventListener('keyup', tell, true);
      addEventListener('keydown', (event) => event.stopImmediatePropagation(), true);
    </script>`,
  });
  await expect
    .poll(() => {
      press(100, 50);
      return refused;
    })
    .toContain('https://example.org/a');
  await expect
    .poll(() => {
      press(100, 160);
      hands('key', 'a');
      return gives('heard');
    })
    .toContain('a');
  for (const keys of ['ctrl+n', 'ctrl+shift+i', 'ctrl+w', 'ctrl+shift+w', 'F11']) hands('key', keys);
  await expect.poll(() => gives('heard')).toContain('F11');
  expect(window.state.destroyed).toBe(false);
  expect(hands('search', '--onlyvisible', '--class', 'chromium').split('\n')).toHaveLength(1);

  gives('heard.length = 0, location.href = URL.createObjectURL(new Blob(["Sign in again"], { type: "text/html" }))');
  await expect.poll(() => gives('location.protocol + typeof heard')).toBe('https:object');
});
