import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { standInSite } from '../../support/stand-in-site.ts';
import { playApp } from './play-app.ts';
import { playScreen } from './play-screen.ts';

/** It tells what is typed into it, and when it gets the keyboard. */
const field = (name: string, more = '') =>
  `<input name="${name}" onfocus="fetch('/keys/${name}')"
    oninput="fetch('/typed/${name}', { method: 'POST', body: value })" ${more}>`;
const page = (title: string, content: string) => `<!doctype html><title>${title}</title><body>${content}`;
const signIn = `<form onsubmit="event.preventDefault(); window.close()">${field('user', 'autofocus')}</form>`;

const pages = {
  '/form': page(
    'Form',
    `<form action="/done" method="post">${field('name', 'autofocus')}${field('password')}<button>Go</button></form>`,
  ),
  '/done': page('Done', ''),
  '/mail': page(
    'Mail',
    `${field('mail', 'autofocus')}<button onclick="open('/sign-in', '', 'width=400,height=300')">in</button>`,
  ),
  '/sign-in': page('Sign in', signIn),
  '/letter': page(
    'Letter',
    `${field('letter', 'autofocus')}<script>onbeforeunload = (event) => event.preventDefault()</script>`,
  ),
  '/agent': page('Agent', field('agent', 'autofocus')),
};

/** The app with a chat beside the pane, before a person who has nothing but keys. */
async function openChat() {
  const site = await standInSite(pages);
  const screen = await playScreen();
  const app = await playApp(screen.display);
  await app.call('settings.update', { onboarding: { step: 'done' } });
  const { id } = (await app.call('chats.list')).find(({ settings }) => settings.direct)!;
  await app.sees('atChat', id);
  await app.sees('pressed', '[aria-label="Side pane"]');
  const type = (text: string) => screen.hands('type', '--delay', '30', text);
  const key = (...keys: string[]) => screen.hands('key', ...keys);
  /** All that has stood in the field. Each letter is a request, and they overtake one another. */
  const typed = (name: string) => site.requests.filter(({ path }) => path === `/typed/${name}`).map(({ body }) => body);
  const shows = (title: string) => app.sees('shows', `[role=tab][aria-selected=true][aria-label="${title}"]`);
  const focused = () => screen.hands('getwindowfocus', '-f', 'getwindowname');
  return {
    app,
    site,
    screen,
    type,
    key,
    typed,
    shows,
    focused,
    /** The title shows before the page has its fields, and a key that comes in between is lost. */
    async hasKeys(name: string): Promise<void> {
      const last = () => site.requests.findLast(({ path }) => path?.startsWith('/keys/'))?.path;
      await expect.poll(last).toBe(`/keys/${name}`);
    },
    async browse(path: string, title: string): Promise<void> {
      await app.sees('shows', '[aria-label="Website address"]:focus');
      type(`${site.url}${path}\n`);
      await shows(title);
    },
    unread: async () => (await app.call('chats.get', { id })).unread,
    agentShows: (path: string) =>
      app.call('messages.send', { conversationId: id, body: `[[tool:browser.show {"url":"${site.url}${path}"}]]` }),
  };
}

test('whoever has only keys fills forms, signs in by a window that closes itself, and goes on, with an agent beside them', async () => {
  const { app, site, type, key, typed, shows, focused, hasKeys, browse, unread, agentShows } = await openChat();
  await app.sees('pressed', '[aria-label="New tab"]');
  await browse('/form', 'Form');
  await hasKeys('name');
  type('Ada');
  key('Tab');
  type('secret\n');
  await shows('Done');
  expect(site.requests.find(({ path }) => path === '/done')?.body).toBe('name=Ada&password=secret');

  key('ctrl+t');
  await browse('/mail', 'Mail');
  await hasKeys('mail');
  type('Dear');
  key('Tab', 'Return');
  await shows('Sign in');
  await hasKeys('user');
  type('ada\n');
  await shows('Mail');
  await expect.poll(focused).toBe('Mail');
  key('shift+Tab', 'End');
  type(' Bob');
  await expect.poll(() => typed('mail')).toContain('Dear Bob');

  const words = ' the agent shows a page while these words are written';
  const showing = agentShows('/agent');
  for (const letter of words) {
    type(letter);
    await delay(40);
  }
  await showing;
  await expect.poll(() => typed('mail')).toContain(`Dear Bob${words}`);
  await app.sees('shows', '[role=tab][aria-selected=false][aria-label="Agent"]');
  // The chat is in sight beside the website, which has the focus of the page.
  await expect.poll(unread).toBe(0);

  key('ctrl+Tab');
  await shows('Agent');
  await hasKeys('agent');
  type('mine');
  await expect.poll(() => typed('agent')).toContain('mine');
  key('ctrl+w');
  await shows('Mail');
  await hasKeys('mail');
  type('!');
  await expect.poll(() => typed('mail')).toContain(`Dear Bob${words}!`);
});

test('a page that an agent shows gets the keyboard from another website, and never from the chat', async () => {
  const { app, screen, type, key, typed, shows, focused, hasKeys, browse, agentShows } = await openChat();
  await app.sees('pressed', '[aria-label="New tab"]');
  await browse('/mail', 'Mail');
  // Whoever has just typed keeps what they see.
  await delay(5500);
  await agentShows('/form');
  await expect.poll(focused).toBe('Form');
  await hasKeys('name');
  type('Ada');
  await expect.poll(() => typed('name')).toContain('Ada');
  key('ctrl+t');
  await app.sees('shows', '[aria-label="Website address"]:focus');

  const [left = 0, top = 0] = screen.place();
  const [x, y] = await app.finds('Message');
  screen.press(left + x, top + y);
  await delay(5500);
  await agentShows('/agent');
  await shows('Agent');
  type('for the chat');
  await app.sees('typed', 'for the chat');
});

test('the pane that the person opens gets their keys, and a site asks before it closes over what they wrote', async () => {
  const { app, screen, site, type, key, typed, shows, focused, hasKeys, browse } = await openChat();
  await app.sees('pressed', '[aria-label="New tab"]');
  await browse('/agent', 'Agent');
  const [left = 0, top = 0, width = 0] = screen.place();
  for (const isOpen of ['false', 'true']) {
    const [x, y] = await app.finds('Side pane');
    screen.press(left + x, top + y);
    await app.sees('shows', `[aria-label="Side pane"][aria-expanded=${isOpen}]`);
  }
  await expect.poll(focused).toBe('Agent');

  key('ctrl+t');
  await browse('/letter', 'Letter');
  await expect.poll(focused).toBe('Letter');
  await hasKeys('letter');
  type('Dear Ann');
  await expect.poll(() => typed('letter')).toContain('Dear Ann');
  await app.sees('shows', '[role=tab][aria-selected=true][aria-label="Letter"]');
  // The page is dim while the browser's own question lies over it.
  const asks = () => screen.color(left + width - 100, top + 500) !== '#ffffff';
  key('ctrl+w');
  await expect.poll(asks).toBe(true);
  key('Escape');
  await expect.poll(asks).toBe(false);
  type('!');
  await expect.poll(() => typed('letter')).toContain('Dear Ann!');
  key('ctrl+w');
  await expect.poll(asks).toBe(true);
  key('Return');
  await shows('Agent');
  await expect.poll(focused).toBe('Agent');
  expect(site.requests.filter(({ path }) => path === '/letter')).toHaveLength(1);
});

test('Ctrl+F searches the chat, and in a website that page', async () => {
  const { app, key, browse } = await openChat();
  key('ctrl+f');
  await app.sees('shows', '[aria-label="Search this chat\'s messages"]:focus');
  await app.sees('pressed', '[aria-label="New tab"]');
  await browse('/form', 'Form');
  key('ctrl+f');
  await app.sees('shows', '[aria-label="Find in page"]:focus');
});
