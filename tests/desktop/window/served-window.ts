import { join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import { LinuxShell } from '../../../desktop/platform/linux/linux-shell.ts';
import { mayOpen, pageAddress } from '../../../desktop/window/where-to.ts';
import { distDir } from '../../../scripts/folders.ts';
import { emptyEnvironment } from '../../support/empty-machine.ts';
import { tempFolder } from '../../support/temp-folder.ts';

/** Lets the test ask the page. */
const asker = `var desktopApi = { install: (shell) => shell.onMessage(async (channel, [number, code]) => {
  if (channel === 'ask') shell.send('answer', number, String(await (0, eval)(code)));
}) };`;

export const plainWindow = {
  title: 'Served',
  bounds: { x: 0, y: 0, width: 800, height: 500 },
  minimum: { width: 300, height: 300 },
  icon: '',
  background: '#ffffff',
  developerTools: false,
};

/** The app's window, at the left and top of a screen, with pages of the test's own: by the address's host and path. */
export async function openServedWindow(display: string, pages: Record<string, string>, more: NodeJS.ProcessEnv = {}) {
  const home = tempFolder();
  const env = emptyEnvironment(home, { DISPLAY: display, ...more });
  const shell = new LinuxShell({ env, profile: join(home, 'browser'), pageScripts: join(distDir, 'desktop', 'page') });
  onTestFinished(() => shell.close());
  const refused: string[] = [];
  const window = await shell.openWindow({
    ...plainWindow,
    desktopApi: asker,
    mayOpen,
    refused: (address) => void refused.push(address),
    async serve({ url }) {
      const { host, pathname } = new URL(url);
      return { status: 200, headers: { 'Content-Type': 'text/html' }, body: pages[host + pathname] ?? '' };
    },
  });
  const answers: unknown[] = [];
  let asked = 0;
  window.page.onMessage((_, [number, answer]) => void (answers[Number(number)] = answer));
  /** What an expression gives in the page. Asked again, since a page that loads answers nothing. */
  const gives = (code: string) => {
    window.page.send('ask', [++asked, code]);
    return answers.at(-1);
  };
  window.show();
  window.focus();
  await window.page.load(pageAddress);
  await expect.poll(() => gives('document.readyState')).toBe('complete');
  return { shell, window, refused, gives };
}
