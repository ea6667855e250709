import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../support/temp-folder.ts';
import { playScreen } from './play-screen.ts';
import { openServedWindow } from './served-window.ts';

test('the page opens microphone, camera and screen once it may, and what works on their sound runs', async () => {
  const { display, press } = await playScreen();
  const folder = tempFolder();
  const withDevices = '#!/bin/sh\nexec /usr/bin/chromium --use-fake-device-for-media-stream "$@"\n';
  writeFileSync(join(folder, 'chromium'), withDevices, { mode: 0o755 });
  const page = `<body style="height:100vh"><script>
    let got;
    const closed = (stream) => stream.getTracks().map((track) => (track.stop(), track.kind)).sort().join('+');
    onclick = async () => {
      const { mediaDevices } = navigator;
      const opened = [mediaDevices.getUserMedia({ audio: true, video: true }), mediaDevices.getDisplayMedia()];
      got = await Promise.all(opened.map((stream) => stream.then(closed, ({ name }) => name)));
    };
    const code = (text) => URL.createObjectURL(new Blob([text], { type: 'text/javascript' }));
    const runs = Promise.all([
      new AudioContext().audioWorklet.addModule(code('')),
      new Promise((done) => (new Worker(code('postMessage(1)')).onmessage = done)),
    ]).then(() => 'runs');
  </script>`;
  const pages = { 'app.app.invalid/index.html': page };
  const { window, gives } = await openServedWindow(display, pages, { PATH: `${folder}:/usr/bin:/bin` });
  const pressed = () => {
    press(100, 100);
    return gives('got');
  };
  await expect.poll(() => gives('runs')).toBe('runs');
  await expect.poll(pressed).toBe('NotAllowedError,NotAllowedError');
  await window.page.allowCapture(['audio', 'video']);
  await expect.poll(pressed, { interval: 1000 }).toBe('audio+video,video');
  await window.page.allowCapture([]);
  await expect.poll(pressed).toBe('NotAllowedError,NotAllowedError');
});
