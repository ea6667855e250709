import { spawn } from 'node:child_process';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { asObject } from '../common/json.ts';
import { findChromium, startChromium } from '../desktop/platform/chromium/start-chromium.ts';
import { Tab } from '../desktop/platform/chromium/tab.ts';
import { LinuxShell } from '../desktop/platform/linux/linux-shell.ts';
import type { Devtools } from '../desktop/platform/web-tabs.ts';
import { distDir } from '../scripts/folders.ts';
import { emptyEnvironment } from '../tests/support/empty-machine.ts';
import { report } from './measure.ts';
import { withFolder } from './with-runtime.ts';

const [width, height] = [1000, 700];

/** The whole page moves, with text and shadows to draw anew each time. */
const moving = `<!doctype html><style>
  p { position: absolute; font: 20px sans-serif; box-shadow: 0 0 20px #0008; padding: 20px; background: #fff }
</style><body><script>
  const all = Array.from({ length: 60 }, (_, at) => {
    const one = document.body.appendChild(document.createElement('p'));
    one.textContent = 'A line of text ' + at;
    return one;
  });
  painted = 0;
  requestAnimationFrame(function paint(now) {
    painted++;
    for (const [at, one] of all.entries()) {
      one.style.left = 400 + 380 * Math.sin(now / 700 + at) + 'px';
      one.style.top = 300 + 280 * Math.cos(now / 900 + at * 2) + 'px';
    }
    requestAnimationFrame(paint);
  });
</script>`;

/** A website in the app's window, beside the same one in a window of a bare Chromium. */
export async function run(): Promise<void> {
  await withFolder(async (folder) => {
    const display = `:${100 + (process.pid % 400)}`;
    const screen = spawn('Xvfb', [display, '-screen', '0', '1280x800x24'], { stdio: 'ignore' });
    const server = createServer((_, response) => response.setHeader('content-type', 'text/html').end(moving));
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
    await sleep(1000);
    try {
      const env = emptyEnvironment(join(folder, 'home'), { DISPLAY: display });
      const ours = await nested(env, folder, url);
      const program = findChromium(env) ?? '';
      const args = [`--app=${url}`, '--ozone-platform=x11', `--window-size=${width},${height}`];
      const bare = startChromium({ program, profile: join(folder, 'bare'), env, args });
      const { targetInfos } = await bare.call('Target.getTargets');
      const [page] = (targetInfos as { targetId: string; type: string }[]).filter(({ type }) => type === 'page');
      const plain = await framesOf(await Tab.attach(bare, page?.targetId ?? ''));
      await bare.close();
      report('frames/s', { label: 'a website in the window', value: ours }, { label: 'a bare window', value: plain });
    } finally {
      server.close().closeAllConnections();
      screen.kill();
    }
  });
}

async function nested(env: NodeJS.ProcessEnv, folder: string, url: string): Promise<number> {
  const pageScripts = join(distDir, 'desktop', 'page');
  const shell = new LinuxShell({ env, profile: join(folder, 'browser'), pageScripts });
  const window = await shell.openWindow({
    title: 'Bench',
    bounds: { x: 0, y: 0, width: 1200, height: 780 },
    minimum: { width: 300, height: 300 },
    icon: '',
    background: '#ffffff',
    desktopApi: 'var desktopApi = { install() {} }',
    serve: async () => ({ status: 200, headers: { 'content-type': 'text/html' }, body: '' }),
    mayOpen: () => true,
    refused() {},
    developerTools: false,
  });
  window.show();
  const tabs = shell.webTabs(window, {
    profile: join(folder, 'websites'),
    onDownload: () => undefined,
    onPopUp() {},
    onKey: () => false,
  });
  const tab = tabs.open();
  tab.place({ x: 100, y: 40, width, height });
  await tab.load(url);
  const frames = await framesOf(tab.devtools);
  await shell.close();
  return frames;
}

/** A second, once the page has come to its pace. */
async function framesOf(page: Devtools): Promise<number> {
  await sleep(3000);
  const expression = `new Promise((resolve) => {
    const [from, began] = [painted, performance.now()];
    setTimeout(() => resolve(((painted - from) * 1000) / (performance.now() - began)), 5000);
  })`;
  const { result } = await page.call('Runtime.evaluate', { expression, awaitPromise: true });
  return Number(asObject(result).value);
}
