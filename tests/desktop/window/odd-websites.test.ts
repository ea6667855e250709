import { expect, test } from 'vitest';
import { standInSite } from '../../support/stand-in-site.ts';
import { playApp } from './play-app.ts';
import { playScreen } from './play-screen.ts';

const green = '#22aa44';
const page = (title: string, script = '') =>
  `<!doctype html><title>${title}</title><body style="background:${green}"><script>${script}</script>`;

test('the person gets past a router’s sign-in, a page that hangs and one that is not there', async () => {
  let hangs = true;
  const site = await standInSite({
    '/': page('Good'),
    '/stuck': (response) =>
      response.end(
        page(hangs ? 'Stuck' : 'Free', hangs ? 'onload = () => setTimeout(() => { while (true); }, 200)' : ''),
      ),
    '/router': (response, { headers }) =>
      headers.authorization === `Basic ${btoa('ann:pa55word')}`
        ? response.end(page('Router'))
        : response.writeHead(401, { 'www-authenticate': 'Basic realm="Home"' }).end(page('Stranger')),
  });
  const screen = await playScreen();
  const app = await playApp(screen.display);
  await app.call('settings.update', { onboarding: { step: 'done' } });
  const { id } = (await app.call('chats.list')).find(({ settings }) => settings.direct)!;
  await app.sees('atChat', id);
  await app.sees('pressed', '[aria-label="Side pane"]');
  await app.sees('pressed', '.workspace-pane [aria-label="New tab"]');
  const go = async (address: string) => {
    await app.sees('shows', '[aria-label="Website address"]:focus');
    screen.hands('type', `${address}\n`);
  };
  const showsPage = async (title: string) => {
    await app.sees('shows', `[title^="${title}"], [aria-label^="${title}"]`);
    const [left = 0, top = 0, width = 0] = screen.place();
    await expect.poll(() => screen.color(left + width - 200, top + 400), { message: title }).toBe(green);
  };

  // Typed without a scheme, as people do at home.
  const host = new URL(site.url).host;
  await go(`${host}/router`);
  for (const password of ['wrong', 'pa55word']) {
    await app.sees(
      'shows',
      `.site-sign-in:${password === 'wrong' ? 'not(:has(.tone-error))' : 'has(.tone-error)'} input:focus`,
    );
    screen.hands('type', `ann\t${password}\n`);
  }
  await showsPage('Router');

  const address = async (path: string) => {
    const [[x, y], [left = 0, top = 0]] = [await app.finds('Website address'), screen.place()];
    screen.press(left + x, top + y);
    screen.hands('key', 'ctrl+a');
    screen.hands('type', `${path}\n`);
  };
  await address(`${host}/`);
  await showsPage('Good');
  await address(`${host}/stuck`);
  await showsPage('Stuck');
  hangs = false;
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await app.sees('pressed', '[aria-label="Reload"]');
  await showsPage('Free');

  await address('127.0.0.1:1/');
  await app.sees('shows', '.window-website .empty-state');
  await app.sees('pressed', '[aria-label="Back"]');
  await showsPage('Free');
});
