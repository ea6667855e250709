import { expect, test } from 'vitest';
import { standInSite } from '../../support/stand-in-site.ts';
import { playApp } from './play-app.ts';
import { playScreen } from './play-screen.ts';

const [green, white] = ['#22aa44', '#ffffff'];

test('a website stands in the side pane, the app’s menu over its picture, and one of its elements in the message', async () => {
  const field = '<input style="width:100%;height:80px" oninput="fetch(value)">';
  const site = await standInSite({ '/': `<!doctype html><body style="background:${green};margin:0">${field}` });
  const screen = await playScreen();
  const app = await playApp(screen.display);
  await app.call('settings.update', { onboarding: { step: 'done' } });
  const { id } = (await app.call('chats.list')).find(({ settings }) => settings.direct)!;
  await app.sees('atChat', id);
  await app.sees('pressed', '[aria-label="Side pane"]');
  await app.sees('pressed', '.workspace-pane [aria-label="New tab"]');
  await app.sees('shows', '[aria-label="Website address"]:focus');
  screen.hands('type', `${site.url}\n`);

  const [left = 0, top = 0, width = 0] = screen.place();
  const [menuX, besideX, y] = [left + width - 60, left + width - 340, top + 400];
  const colors = () => [screen.color(besideX, y), screen.color(menuX, y)];
  await expect.poll(colors).toEqual([green, green]);
  screen.press(besideX, top + 160);
  screen.hands('type', 'Ada');
  await expect.poll(() => site.requests.map(({ path }) => path)).toContain('/Ada');

  await app.sees('pressed', '[aria-label="Browser menu"]');
  await expect.poll(colors).toEqual([green, white]);
  screen.hands('key', 'Escape');
  await expect.poll(colors).toEqual([green, green]);

  await app.sees('pressed', '[aria-label^="Pin an element"]');
  await app.sees('shows', '[aria-label^="Pin an element"][aria-pressed=true]');
  screen.press(besideX, top + 160);
  await expect.poll(async () => Object.values((await app.call('ui.state')).drafts)[0]).toMatch(/^Pinned on .*\ninput/);
});
