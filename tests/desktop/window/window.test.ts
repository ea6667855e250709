import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { isRunning, playApp } from './play-app.ts';
import { playScreen } from './play-screen.ts';

/** The app of a company that is set up, with the chat of its first agent in the window. */
async function openChat() {
  const screen = await playScreen();
  const app = await playApp(screen.display);
  const profile = { name: 'Ada', company: 'Ada & Co' };
  await app.call('settings.update', { onboarding: { step: 'done' }, profile });
  const { id } = (await app.call('chats.list')).find(({ settings }) => settings.direct)!;

  /** Types a line as the person does. The agent echoes it. */
  async function say(line: string): Promise<void> {
    await app.sees('atChat', id);
    screen.hands('type', line);
    await app.sees('typed', line);
  }

  async function bodies(): Promise<string[]> {
    return (await app.call('messages.list', { conversationId: id })).map(({ body }) => body);
  }

  return { screen, app, id, say, bodies };
}

test('the window outlives its page and its runtime, closes to the tray and comes back where it was', async () => {
  const { screen, app, id, say, bodies } = await openChat();
  await expect.poll(() => screen.title()).toBe('Tamsel – Ada & Co');
  await say('first');
  screen.hands('key', 'Return');
  await expect.poll(bodies).toContain('first');

  for (const { pid } of app.parts('--type=renderer')) process.kill(pid, 'SIGKILL');
  await expect.poll(app.log).toContain('renderer gone (crashed): reload');
  await say('after the crash');
  screen.hands('key', 'Return');
  await expect.poll(bodies).toContain('after the crash');

  const [runtime] = app.parts('ostrel-runtime');
  process.kill(runtime!.pid, 'SIGKILL');
  await say('while it is away');
  screen.hands('key', 'Return');
  await expect.poll(() => bodies().catch(() => [])).toContain('while it is away');

  await say('half a thought');
  screen.hands('search', '--onlyvisible', '--class', '^tamsel$', 'windowmove', '40', '60');
  await expect.poll(() => screen.place().slice(0, 2)).toEqual([40, 60]);
  screen.hands('key', 'alt+F4');
  await expect.poll(() => screen.title()).toBeUndefined();
  await expect.poll(() => app.parts('--type=renderer')).toEqual([]);
  expect((await app.call('ui.state')).drafts).toEqual({ [id]: 'half a thought' });
  app.press('Open');
  await expect.poll(() => screen.title()).toBe('Tamsel – Ada & Co');
  expect(screen.place().slice(0, 2)).toEqual([40, 60]);

  const everything = app.parts('');
  app.press('Quit');
  expect(await app.ended).toBe(0);
  await expect.poll(() => everything.filter(isRunning)).toEqual([]);
  expect(app.heard).toContainEqual(['quit', 'person']);
});

test('the page stays in sight when a window manager that had its window first hides it while letting go', async () => {
  const { screen, say } = await openChat();
  await say('before');
  const page = ['--classname', '^text_html'];
  const inSight = () => attempt(() => screen.hands('search', '--onlyvisible', ...page));
  const window = inSight();
  expect(window).toBeTruthy();
  screen.hands('search', ...page, 'windowunmap');
  await expect.poll(inSight).toBe(window);
  screen.hands('key', 'ctrl+a');
  await say('after');
});

test('what an agent writes while the window is minimised stays unread, and the system tells of it', async () => {
  const { screen, app, id, say } = await openChat();
  const unread = async () => (await app.call('chats.get', { id })).unread;
  const answers = async () => (await app.call('messages.list', { conversationId: id })).length;
  const before = await answers();
  // A chat that has just been told of is silent for a moment.
  await app.call('settings.update', { notifications: { pushFor: [] } });
  await say('At the desk');
  screen.hands('key', 'Return');
  await expect.poll(answers).toBe(before + 2);
  await expect.poll(unread).toBe(0);

  const window = screen.hands('search', '--onlyvisible', '--class', '^tamsel$');
  screen.hands('windowminimize', window);
  await expect.poll(() => screen.title()).toBeUndefined();
  await app.call('settings.update', { notifications: { pushFor: ['reply'] } });
  await app.call('messages.send', { conversationId: id, body: 'Your yes by nine' });
  await expect.poll(() => app.heard).toContainEqual(['notice', expect.stringContaining('Your yes by nine')]);
  expect(await unread()).toBe(1);
  screen.hands('windowactivate', window);
  await expect.poll(unread).toBe(0);
});

test('a picture on the person’s own PC is refused without a question in the browser’s words', async () => {
  const { screen, app, id } = await openChat();
  await app.call('messages.send', { conversationId: id, body: '![the plan](http://127.0.0.1:9/plan.png)' });
  await app.sees('atChat', id);
  const [[x, y], [left = 0, top = 0]] = [await app.finds('the plan'), screen.place()];
  const beside = () => screen.color(left + 180, top + 165);
  const before = beside();
  screen.press(left + x, top + y);
  await app.sees('shows', '[data-notice^=toast]');
  expect(beside()).toBe(before);
});

test('what was typed into a file and not saved outlasts a closed window and a quit', async () => {
  const { screen, app } = await openChat();
  const path = join(tempFolder(), 'plan.txt');
  writeFileSync(path, 'Monday');
  const tab = { id: `file:${path}`, panel: 'file', path };
  const layout = { version: 2, spaces: { global: { shown: tab.id, tabs: [tab] } } };
  writeFileSync(join(app.data, 'side-tabs.json'), JSON.stringify(layout));
  await app.call('settings.update', { preferences: { workspaceOpen: true } });
  await app.sees('atText', 'Monday');
  screen.hands('key', 'ctrl+End');
  screen.hands('type', ' or Tuesday');
  await app.sees('atText', 'Monday or Tuesday');

  screen.hands('key', 'alt+F4');
  await expect.poll(() => app.parts('--type=renderer')).toEqual([]);
  app.press('Open');
  await app.sees('atText', 'Monday or Tuesday');
  screen.hands('key', 'ctrl+End');
  screen.hands('type', ', or never');
  await app.sees('atText', 'Monday or Tuesday, or never');
  app.press('Quit');
  expect(await app.ended).toBe(0);

  const next = await playApp(screen.display, { data: app.data });
  await next.sees('atText', 'Monday or Tuesday, or never');
  expect(readFileSync(path, 'utf8')).toBe('Monday');
});

test('the window has the theme of the settings, also under a dialog, and the keys of the emergency stop end all work', async () => {
  const { screen, app, say } = await openChat();
  for (const [theme, ground] of Object.entries({ dark: '#202020', light: '#f3f3f3' })) {
    await app.call('settings.update', { preferences: { theme } });
    await expect.poll(() => screen.headerColors()).toEqual([ground, ground]);
    await app.sees('shows', 'main textarea');
    screen.hands('key', 'ctrl+k');
    await app.sees('shows', 'dialog[open]');
    await expect.poll(() => screen.headerColors()).not.toContain(ground);
    await expect.poll(() => new Set(screen.headerColors()).size).toBe(1);
    screen.hands('key', 'Escape');
  }
  await say('[[hang:shell]]');
  screen.hands('key', 'Return');
  await expect.poll(() => app.call('work.state')).toMatchObject({ working: true });
  await expect
    .poll(() => {
      screen.hands('key', 'ctrl+alt+shift+x');
      return app.heard;
    })
    .toContainEqual(['notice', expect.stringMatching(/^Agent work stopped: 1 running turn was ended\./)]);
  expect(await app.call('work.state')).toMatchObject({ stopped: true, working: false });
  expect(app.heard).toContainEqual(['tray', 'Tamsel – Ada & Co – Agent work stopped']);
});
