import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import type { LiveInput } from '../../../common/browser/live-input.ts';
import type { StoredTab, WorkspaceLayout } from '../../../common/records/side-tabs.ts';
import { standInSite } from '../../support/stand-in-site.ts';
import { playApp } from './play-app.ts';
import { playScreen } from './play-screen.ts';

const links = ['/next', '/report.txt', '/popup'];

/** Each link of a page is a bar across it, one below the other. A page tells when it stands there to be pressed on. */
async function website() {
  const bar = (link: string) => `<a href="${link}" ${link === '/popup' ? 'target="_blank"' : ''}>${link}</a>`;
  const login = `<form oninput="fetch('/typed', { method: 'POST', body: user.value + ':' + secret.value })">
    <input id="user" autocomplete="username"><input id="secret" type="password"></form>`;
  const page = (path: string) =>
    `<!doctype html><title>At ${path}</title><style>body { margin: 0 } a { display: block; height: 60px }
     @media (prefers-color-scheme: dark) { body { background: url(/dark) } }</style>
     ${links.map(bar).join('')}${login}
     <script>onpageshow = () => requestAnimationFrame(() => setTimeout(() => fetch('/stands' + location.pathname)))</script>`;
  const pages = Object.fromEntries(['/', '/next', '/popup', '/login'].map((path) => [path, page(path)]));
  const site = await standInSite({
    ...pages,
    '/report.txt': (response) => response.setHeader('content-type', 'application/octet-stream').end('All is well.'),
  });
  const last = () => site.requests.findLast(({ path }) => path.startsWith('/stands/'))?.path;
  return {
    at: (path: string) => site.url + path,
    requests: site.requests,
    stands: (path: string) => expect.poll(last).toBe(`/stands${path}`),
  };
}

/** The app with a chat beside the pane. */
async function openPane() {
  const screen = await playScreen();
  const app = await playApp(screen.display);
  const profile = { name: 'Ada', company: 'Ada & Co' };
  await app.call('settings.update', {
    onboarding: { step: 'done' },
    profile,
    preferences: { workspaceWidth: 361 },
  });
  const { id } = (await app.call('chats.list')).find(({ settings }) => settings.direct)!;
  await app.sees('atChat', id);
  await app.sees('pressed', '[aria-label="Side pane"]');
  return {
    screen,
    app,
    id,
    async browse(address: string): Promise<void> {
      await app.sees('pressed', '[aria-label="New tab"]');
      await app.sees('shows', 'input:focus');
      screen.hands('type', `${address}\n`);
    },
    /** At a place of the website, from its left and top. */
    press(x: number, y: number, button = '1'): void {
      const [left = 0, top = 0, width = 0] = screen.place();
      screen.hands('mousemove', `${left + width - 360 + x}`, `${top + 120 + y}`);
      screen.hands('click', button);
    },
  };
}

test('a website stands beside the chat, saves into the workspace, and is there again after a kill', async () => {
  const { at, requests, stands } = await website();
  const { app, screen, id, browse, press } = await openPane();
  const tabs = (): StoredTab[] => {
    const file = attempt(() => readFileSync(join(app.data, 'side-tabs.json'), 'utf8'));
    const spaces: WorkspaceLayout = file ? JSON.parse(file).spaces : {};
    return Object.values(spaces).flatMap((space) => space.tabs.filter(({ url }) => url));
  };
  const follow = (link: string) => press(100, 60 * links.indexOf(link) + 30);

  await browse(at('/'));
  await expect.poll(tabs).toMatchObject([{ url: at('/') }]);
  await app.sees('shows', '[title^="At /"], [aria-label^="At /"]');
  await stands('/');
  follow('/next');
  await expect.poll(tabs).toMatchObject([{ url: at('/next') }]);
  await app.sees('pressed', '[aria-label="Back"]');
  await expect.poll(tabs).toMatchObject([{ url: at('/') }]);
  await app.sees('pressed', '[aria-label="Forward"]');
  await expect.poll(tabs).toMatchObject([{ url: at('/next') }]);
  await stands('/next');
  follow('/popup');
  await expect.poll(tabs).toMatchObject([{ url: at('/next') }, { url: at('/popup') }]);
  await app.sees('shows', '[title^="At /popup"], [aria-label^="At /popup"]');
  await stands('/popup');
  follow('/report.txt');
  const saved = join(app.data, 'workspace', 'downloads', 'personal', 'report.txt');
  await expect.poll(() => attempt(() => readFileSync(saved, 'utf8'))).toBe('All is well.');
  const paths = () => requests.map(({ path }) => path);
  expect(paths()).not.toContain('/dark');
  await app.call('settings.update', { preferences: { theme: 'dark' } });
  await expect.poll(paths).toContain('/dark');

  app.kill();
  await app.ended;
  requests.length = 0;
  const again = await playApp(screen.display, { data: app.data });
  await again.sees('atChat', id);
  await again.sees('shows', '[role=tab][aria-selected=false][aria-label="At /next"]');
  await expect.poll(paths).toContain('/popup');
  await expect.poll(tabs).toMatchObject([{ url: at('/next') }, { url: at('/popup') }]);
});

test('a website gets a login of the company from our menu, and is seen from another device', async () => {
  const { at, requests, stands } = await website();
  const { app, screen, browse, press } = await openPane();
  const fields = [
    { field: 'username', kind: 'text', value: 'ada' },
    { field: 'password', kind: 'password', value: 'pa55word' },
  ];
  await app.call('secrets.saveGroup', { label: 'Example', kind: 'login', fields });
  await browse(at('/login'));
  await app.sees('shows', '[title^="At /login"], [aria-label^="At /login"]');
  await stands('/login');
  press(100, 30, '3');
  await app.sees('shows', '[role=menu]');
  screen.hands('key', 'Escape');
  await app.sees('shows', ':root:not(:has([role=menu]))');
  screen.hands('key', 'ctrl+shift+l');
  await app.sees('shows', '[role=menu]');
  await app.sees('pressed', '[role=menu] [role=menuitem]');
  await expect.poll(() => requests.at(-1)?.body).toBe('ada:pa55word');

  // The picture that it left under our menu stays where it is.
  const [left = 0, top = 0, width = 0] = screen.place();
  await screen.drag([left + width - 363, top + 300], [left + width - 500, top + 300]);
  const paneWidth = async () => (await app.call('settings.get')).preferences.workspaceWidth;
  await expect.poll(paneWidth).toBeGreaterThan(450);

  const { tab = '' } = await app.call('side.open', { url: at('/next') });
  const seen = () => app.call('side.pull', { tab, waitMs: 1000 });
  await expect.poll(seen).toMatchObject({ state: { url: at('/next'), live: true }, frame: { tab } });
});

test('a person on another device steers the website that stands in the window, also after its browser was killed', async () => {
  const page = `<!doctype html><title>Till</title>
    <input onkeydown="fetch('/' + event.key)" style="position: fixed; inset: 0; width: 100%; height: 100%">`;
  const { url, requests } = await standInSite({ '/': page });
  const { app, screen, browse } = await openPane();
  await browse(url);
  const tabs = async () => (await app.call('tabs.get')).spaces.global?.tabs ?? [];
  await expect.poll(tabs).toHaveLength(1);
  const tab = String((await tabs())[0]?.tab);
  const view = { width: 1000, height: 900 };
  const seen = () => app.call('side.pull', { tab, view, waitMs: 1000 });
  const send = (input: LiveInput) => app.call('side.input', { tab, input });
  const type = async (key: string, modifiers = 0) => {
    const middle = { x: 1, y: 1, width: 2, height: 2 };
    for (const kind of ['down', 'up'] as const) await send({ kind: 'mouse', type: kind, ...middle });
    for (const kind of ['down', 'up'] as const) await send({ kind: 'key', type: kind, key, code: '', modifiers });
  };
  const asked = () => requests.map(({ path }) => path);
  const control = 2;

  // As large as the person has it, whatever the viewer wishes.
  const picture = { state: { title: 'Till', live: true }, frame: { width: 360 } };
  await expect.poll(seen).toMatchObject(picture);
  await type('t', control);
  await expect.poll(asked).toContain('/t');
  await expect.poll(seen).toMatchObject(picture);

  const browser = app.parts(join(app.data, 'Partitions')).find(({ command }) => !command.includes('--type='));
  process.kill(browser?.pid ?? 0, 'SIGKILL');
  const typed = async () => {
    await seen();
    return type('b').then(asked, asked);
  };
  await expect.poll(typed).toContain('/b');
  expect(screen.hands('search', '--name', '^Till$').split('\n')).toHaveLength(1);
});
