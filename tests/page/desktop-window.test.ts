import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newProfile, pressKeys } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';

test('in the desktop window the page links over its port, and has the PC’s theme and text size keys', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  const page = await (await newProfile()).newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.goto(`${runtime.url}/#/chat/${chatId}`);
  const chat = new ChatPage(page);
  await chat.send('over the port');
  await expect.poll(() => chat.settled()).toEqual(['over the port']);

  const style = (name: string) =>
    page
      .locator('article.human .message-content')
      .evaluate((line, name) => getComputedStyle(line).getPropertyValue(name), name);
  await runtime.call('settings.update', { preferences: { theme: 'dark' } });
  await page.locator('html[data-theme=dark][data-platform=desktop]').waitFor();
  writeFileSync(join(runtime.data, 'theme.css'), ':root { --own: 1; }');
  await expect.poll(() => style('--own')).toBe('1');

  await pressKeys(page, 'Control+=', 'Control+=');
  await page.getByText('Text size 16 px · Ctrl+0 resets').waitFor();
  await page.reload();
  await expect.poll(() => style('--chat-zoom')).toBe('1.1429');
});
