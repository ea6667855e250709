import { expect, test } from 'vitest';
import { standInSite } from '../../support/stand-in-site.ts';
import { playApp } from './play-app.ts';
import { playScreen } from './play-screen.ts';

const letter = `<!doctype html><title>Letter</title><body>
  <input autofocus oninput="fetch('/typed', { method: 'POST', body: value })">
  <script>onbeforeunload = (event) => event.preventDefault()</script>`;

test('what the person has not sent on a website outlasts a closed and a killed window, and a quit that they take back', async () => {
  const site = await standInSite({ '/': letter });
  const screen = await playScreen();
  const app = await playApp(screen.display);
  await app.call('settings.update', { onboarding: { step: 'done' } });
  const { id } = (await app.call('chats.list')).find(({ settings }) => settings.direct)!;
  await app.sees('atChat', id);
  await app.sees('pressed', '[aria-label="Side pane"]');
  await app.sees('pressed', '[aria-label="New tab"]');
  await app.sees('shows', '[aria-label="Website address"]:focus');
  screen.hands('type', `${site.url}/\n`);
  const focused = () => screen.hands('getwindowfocus', '-f', 'getwindowname');
  const writes = async (words: string, whole: string) => {
    await expect.poll(focused).toBe('Letter');
    screen.hands('type', '--delay', '30', words);
    await expect.poll(() => site.requests.some(({ body }) => body === whole), { message: whole }).toBe(true);
  };
  const turnsTo = async () => {
    await app.sees('shows', '[role=tab][aria-selected=true][aria-label="Letter"]');
    const [left = 0, top = 0, width = 0, height = 0] = screen.place();
    screen.press(left + width - 100, top + height - 100);
    screen.hands('key', 'Tab');
  };
  await writes('Dear', 'Dear');

  screen.hands('key', 'alt+F4');
  await expect.poll(screen.title).toBeUndefined();
  app.press('Open');
  await expect.poll(screen.title).toBeDefined();
  await turnsTo();
  screen.hands('key', 'End');
  await writes(' Ann', 'Dear Ann');

  const window = app.parts(`--user-data-dir=${app.data}/browser`).find(({ command }) => !command.includes('--type='));
  process.kill(window?.pid ?? 0, 'SIGKILL');
  await expect.poll(screen.title).toBeUndefined();
  await expect.poll(screen.title).toBeDefined();
  await turnsTo();
  screen.hands('key', 'End');
  await writes(',', 'Dear Ann,');

  // Into the app's own page, below its list of chats.
  const [left = 0, top = 0, , height = 0] = screen.place();
  screen.press(left + 200, top + height - 150);
  await expect.poll(focused).not.toBe('Letter');
  app.press('Quit');
  await expect.poll(() => app.heard).toContainEqual(['asked', 'Quit Tamsel?']);
  await writes(' hello', 'Dear Ann, hello');
  expect(site.requests.filter(({ path }) => path === '/')).toHaveLength(1);
  app.choose('Quit');
  app.press('Quit');
  expect(await app.ended).toBe(0);
});
