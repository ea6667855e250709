import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { deferred } from '../../common/deferred.ts';
import type { WebTabCommand } from '../../common/desktop/web-tab-record.ts';
import type { WorkspaceLayout } from '../../common/records/side-tabs.ts';
import { ManualClock } from '../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../tests/support/manual-timers.ts';
import { FakeWebTabs } from '../platform/fake/fake-web-tabs.ts';
import { playedWindow } from '../window/played-window.test-support.ts';
import type { TabWorkers } from './person-tabs.ts';
import { PlayedRuntime } from './played-runtime.test-support.ts';
import { WorkspaceBrowser } from './workspace-browser.ts';

const at = { x: 0, y: 48, width: 600, height: 800 };
const news = { id: 'web-news', url: 'https://example.com/news' };
const tasks = { id: 'tasks', panel: 'tasks' };

async function openWindow(layout: WorkspaceLayout = { global: { tabs: [news, tasks] } }) {
  const data = mkdtempSync(join(tmpdir(), 'tabs-'));
  const runtime = new PlayedRuntime(layout, join(data, 'workspace'));
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const sent: { channel: string; value: unknown }[] = [];
  const revealed: string[] = [];
  const written = new Set<string>();
  const unsent = new Set<string>();
  const agents = new Set<string>();
  const workers: TabWorkers = {
    tab() {},
    personUsed() {},
    usedAt: () => 0,
    isPersons: (id) => !agents.has(id),
    writtenAt: () => 0,
    pick: async () => true,
    watched: () => false,
    isOnlyCopy: (id) => written.has(id),
    holdsUnsent: async (id) => unsent.has(id),
  };

  async function start() {
    const played = playedWindow();
    let websites = new FakeWebTabs();
    const browser = new WorkspaceBrowser({
      data,
      downloads: join(data, 'Downloads'),
      rpc: runtime.rpc,
      platform: 'linux',
      clock,
      timers,
      openTabs: (_, options) => (websites = new FakeWebTabs(options)),
      send: (channel, value) => void sent.push({ channel, value }),
      reveal: async (path) => void revealed.push(path),
      workers: () => workers,
      log() {},
    });
    browser.attach(played.window);
    await browser.start();
    const tell = (command: WebTabCommand) => browser.command(command);
    return { browser, played, websites, tell };
  }
  return { data, runtime, clock, timers, sent, revealed, written, unsent, agents, start, ...(await start()) };
}

/** On a busy machine a single pause may be over before anything has moved. */
async function rest(): Promise<void> {
  for (let rounds = 0; rounds < 20; rounds++) await new Promise((resolve) => setTimeout(resolve, 1));
}

test('a tab is an address until somebody looks, and comes back after the end of the app', async () => {
  const { tell, websites, runtime, timers, start, browser } = await openWindow();
  expect(await tell({ action: 'list' })).toMatchObject([{ id: news.id, restored: true, url: news.url }]);
  expect(websites.tabs).toEqual([]);
  await tell({ action: 'show', id: news.id, bounds: at });
  const [tab] = websites.tabs;
  expect(tab).toMatchObject({ at, loaded: [news.url] });
  tab?.move({ url: 'https://ann:pw@example.com/news/2?page=3', title: 'More news' }, 'navigated');
  await tell({ action: 'open', id: 'web-mail', url: 'example.org/login/a9K2x', space: 'global' });
  await timers.pass(1000);
  expect(runtime.layout.global?.tabs).toEqual([
    { ...news, url: 'https://example.com/news/2?page=3' },
    tasks,
    { id: 'web-mail', url: 'https://example.org/' },
  ]);
  browser.flush();

  const again = await start();
  const [first] = await again.tell({ action: 'list' });
  expect(first).toMatchObject({ restored: true, title: 'More news' });
  await again.tell({ action: 'show', id: news.id, bounds: at });
  expect(again.websites.tabs[0]?.loaded).toEqual(['https://example.com/news/2?page=3']);
});

test('no tab is lost or revived while the runtime is away, killed in the middle, or told by others', async () => {
  const { tell, runtime, browser, websites } = await openWindow();
  await tell({ action: 'show', id: news.id, bounds: at });
  runtime.diesAnswering = true;
  await tell({ action: 'open', id: 'web-a', url: 'a.example', space: 'global' });
  await rest();
  await tell({ action: 'open', id: 'web-b', url: 'b.example', space: 'global' });
  await tell({ action: 'close', id: news.id });
  runtime.layout = {
    global: { tabs: [...(runtime.layout.global?.tabs ?? []), { id: 'web-phone', url: 'https://c.example/' }] },
  };
  runtime.connected = true;
  await browser.start();
  await rest();
  expect(runtime.ids()).toEqual(['tasks', 'web-a', 'web-phone', 'web-b']);
  expect((await tell({ action: 'list' })).map(({ id }) => id)).toEqual(['web-a', 'web-phone', 'web-b']);

  runtime.change({ global: { tabs: [tasks, { id: 'web-b', url: 'https://b.example/' }] } });
  await rest();
  expect((await tell({ action: 'list' })).map(({ id }) => id)).toEqual(['web-b']);
  expect(websites.tabs.filter(({ state }) => state.gone !== 'closed')).toHaveLength(1);
});

test('the page shows a tab before its layout has arrived', async () => {
  const { tell, runtime, websites } = await openWindow({});
  await tell({ action: 'show', id: 'web-new', bounds: at });
  expect(websites.tabs).toEqual([]);
  runtime.change({ global: { tabs: [{ id: 'web-new', url: 'https://example.com/' }] } });
  await vi.waitFor(() => expect(websites.tabs[0]).toMatchObject({ at, loaded: ['https://example.com/'] }));
});

test('a sign-in window keeps its opener, and gives way to it when it has done', async () => {
  const { tell, websites, runtime, timers } = await openWindow();
  await tell({ action: 'show', id: news.id, bounds: at });
  const popUp = websites.popUp(websites.tabs[0]!, 'https://id.example/oauth?state=a9K2x', 'window');
  await rest();
  const [, , signIn] = runtime.layout.global?.tabs ?? [];
  expect(signIn).toMatchObject({ url: 'https://id.example/' });
  expect(runtime.layout.global?.shown).toBe(signIn?.id);
  expect(popUp.loaded).toEqual([]);
  websites.tabs[0]?.focus();
  // It takes a while to reach a page, which may be gone by then.
  popUp.focus = () => {};
  await tell({ action: 'show', id: signIn!.id, bounds: at });
  websites.tabs[0]!.state.focused = false;
  await tell({ action: 'hide', id: news.id });
  popUp.close();
  await timers.pass(1000);
  expect(runtime.layout.global).toEqual({ shown: news.id, tabs: [news, tasks] });
  expect(websites.tabs[0]?.state.focused).toBe(true);
});

test('a tab that opened for a file alone is not loaded again, and gives the keyboard back', async () => {
  const { tell, websites, runtime, timers } = await openWindow();
  await tell({ action: 'show', id: news.id, bounds: at });
  const [opener] = websites.tabs;
  opener?.focus();
  websites.popUp(opener!, 'https://example.com/report.pdf').close();
  await rest();
  // The app's page follows what it was told before.
  await tell({ action: 'show', id: runtime.layout.global?.shown ?? '', bounds: at });
  await tell({ action: 'hide', id: news.id });
  await timers.pass(1000);
  expect(websites.tabs).toHaveLength(2);
  expect(runtime.layout.global).toEqual({ shown: news.id, tabs: [news, tasks] });
  opener!.state.focused = false;
  await tell({ action: 'show', id: news.id, bounds: at });
  expect(opener?.state.focused).toBe(true);
});

test('tabs that come back are called as before, the one that loads and an agent’s too', async () => {
  const { tell, websites, browser, start } = await openWindow({ global: { tabs: [news] } });
  await tell({ action: 'show', id: news.id, bounds: at });
  const by = { id: '1.1', name: 'Mara' };
  await browser.forOthers.open({ url: 'https://example.org/', by, space: 'global', show: false, keep: true });
  websites.tabs.forEach((tab, number) => void tab.move({ title: ['News', 'Offer'][number] ?? '' }));
  expect(await browser.history({})).toMatchObject([{ title: 'News' }]);
  await rest();
  browser.flush();
  const again = await start();
  await again.tell({ action: 'show', id: news.id, bounds: at });
  expect(await again.tell({ action: 'list' })).toMatchObject([{ title: 'News' }, { title: 'Offer', restored: true }]);
});

test('a history is cleared in the browser’s own files too, and whoever asked hears when it is not', async () => {
  const { data, browser, websites, tell } = await openWindow({ global: { tabs: [news] } });
  await tell({ action: 'show', id: news.id, bounds: at });
  expect(await browser.history({ clear: true })).toEqual([]);
  expect([websites.hasForgotten, await browser.history({})]).toEqual([true, []]);
  const file = join(data, 'browser-history.json');
  rmSync(file);
  mkdirSync(file);
  await expect(browser.history({ clear: true })).rejects.toThrow();
});

test('a site may ask before it closes, and the next one gets the keyboard', async () => {
  const mail = { id: 'web-mail', url: 'https://example.org/' };
  const { tell, websites, runtime } = await openWindow({ global: { tabs: [news, mail] } });
  await tell({ action: 'show', id: news.id, bounds: at });
  const [tab] = websites.tabs;
  tab?.focus();
  tab!.asksToStay = true;
  expect(await tell({ action: 'leave', id: news.id })).toHaveLength(2);
  expect(tab?.state.gone).toBeUndefined();
  tab!.asksToStay = false;
  expect(await tell({ action: 'leave', id: news.id })).toMatchObject([{ id: mail.id }]);
  await rest();
  expect(runtime.ids()).toEqual([mail.id]);
  await tell({ action: 'show', id: mail.id, bounds: at });
  expect(websites.tabs[1]?.state.focused).toBe(true);
});

test('a page that may open no more tabs says so, unless it only saves a file', async () => {
  const others = Array.from({ length: 29 }, (_, at) => ({ id: `web-${at}`, url: 'https://example.com/' }));
  const { tell, websites, sent, runtime } = await openWindow({ global: { tabs: [news, ...others] } });
  await tell({ action: 'show', id: news.id, bounds: at });
  const asked = () => sent.filter(({ channel }) => channel === 'workspace-browser:key').map(({ value }) => value);
  websites.popUp(websites.tabs[0]!, 'https://example.com/report.pdf').close();
  expect(asked()).toEqual([]);
  const question = { site: 'router.lan', realm: '', isSecure: false, again: false };
  const [shown, asking] = [1, 2].map(() => websites.popUp(websites.tabs[0]!, 'https://id.example/', 'window'));
  shown?.move({}, 'navigated');
  asking?.move({ signIn: question });
  const full = { id: news.id, action: 'full' };
  expect(asked()).toEqual([full, full]);
  expect([shown?.state.gone, asking?.state.gone, runtime.ids().length]).toEqual(['closed', 'closed', 30]);
});

test('an agent’s page is as large as on a desk, and leaves no empty tab where it cannot open', async () => {
  const { browser, websites, runtime } = await openWindow({});
  const wanted = { url: 'https://example.com/', by: { id: '1.1', name: 'Mara' }, space: 'global', show: false };
  const before = () => Promise.reject(new Error('The browser ended.'));
  await expect(browser.forOthers.open({ ...wanted, keep: true, before })).rejects.toThrow('The browser ended.');
  await rest();
  expect(runtime.ids()).toEqual([]);

  const id = await browser.forOthers.open({ ...wanted, keep: true });
  const desk = { width: 1280, height: 800 };
  expect(websites.tabs.at(-1)?.parked).toEqual({ paints: true, size: desk });
  browser.forOthers.resize(id, { width: 390, height: 700 });
  expect(websites.tabs.at(-1)?.parked?.size).toEqual({ width: 390, height: 700 });
  browser.forOthers.release(id);
  expect(websites.tabs.at(-1)?.parked?.size).toEqual(desk);
});

test('each part of an agent has a preview, and one that was left is taken up', async () => {
  const { browser, runtime, clock } = await openWindow({});
  const by = { id: '1.1', name: 'Mara' };
  const open = (part: string, path: string) =>
    browser.forOthers.open({ url: `https://example.com/${path}`, by, part, space: 'global', show: false, keep: false });
  const [one, other] = await Promise.all([open('shops', '1'), open('banks', '2')]);
  expect([await open('shops', '3'), await open('banks', '4')]).toEqual([one, other]);
  expect(one).not.toBe(other);
  clock.advance(11 * 60_000);
  expect(await open('banks', '5')).toBe(other);
  expect(await open('trains', '6')).toBe(one);
  await rest();
  expect(runtime.ids()).toHaveLength(2);
});

test('a page that could not be loaded gives way to the one before it', async () => {
  const { tell, websites } = await openWindow();
  await tell({ action: 'show', id: news.id, bounds: at });
  const [tab] = websites.tabs;
  tab?.move({ url: 'https://nowhere.example/' }, 'load failed');
  expect(await tell({ action: 'list' })).toMatchObject([{ error: expect.stringContaining('could not be loaded') }]);
  // Out of the browser's memory, without any loading.
  tab?.move({ url: news.url }, 'navigated');
  expect((await tell({ action: 'list' }))[0]?.error).toBeUndefined();
});

test('the end of the browser closes no tab, and the next look loads it again', async () => {
  const { tell, websites, runtime, timers } = await openWindow();
  await tell({ action: 'show', id: news.id, bounds: at });
  websites.popUp(websites.tabs[0]!, 'https://example.com/more');
  await rest();
  websites.tabs[0]?.move({ signIn: { site: 'example.com', realm: '', isSecure: true, again: false } });
  for (const tab of websites.tabs) tab.close();
  await timers.pass(1000);
  expect(runtime.ids()).toHaveLength(3);
  const [ended] = await tell({ action: 'list' });
  expect([ended?.error, ended?.signIn]).toEqual([expect.stringContaining('Reload'), undefined]);
  await tell({ action: 'reload', id: news.id });
  expect(websites.tabs.at(-1)).toMatchObject({ at, loaded: [news.url] });
});

test('what was closed last comes back, also after a crash, and so does the site’s zoom', async () => {
  const { tell, start, timers, websites, runtime } = await openWindow();
  await tell({ action: 'show', id: news.id, bounds: at });
  await tell({ action: 'zoom', id: news.id, step: 1 });
  expect(websites.tabs[0]?.zoom).toBe(1.1);
  // With the wheel, in the page itself.
  websites.options.onZoom?.(websites.tabs[0]!, 1.25);
  await tell({ action: 'zoom', id: news.id, step: 1 });
  await tell({ action: 'close', id: news.id });
  await timers.pass(2000);
  await rest();
  const again = await start();
  await again.tell({ action: 'reopen', space: 'chat:1' });
  expect(again.websites.tabs).toEqual([]);
  await again.tell({ action: 'reopen', space: 'global' });
  expect(again.websites.tabs[0]).toMatchObject({ loaded: [news.url], zoom: 1.5 });
  await rest();
  expect(runtime.ids()).toHaveLength(2);
});

test('downloads land in the workspace and in Downloads under free names, and a broken one leaves nothing', async () => {
  const { tell, websites, data, agents } = await openWindow();
  await tell({ action: 'show', id: news.id, bounds: at });
  const [tab] = websites.tabs;
  const save = (name: string, state: 'saved' | 'failed') =>
    websites.options.onDownload?.({ tab: tab!, name, done: Promise.resolve(state) });
  const folder = join(data, 'workspace', 'downloads', 'personal');
  const first = save('../../report.pdf', 'saved');
  expect(first).toBe(join(folder, 'report.pdf'));
  writeFileSync(first!, 'one');
  expect(save('report.pdf', 'failed')).toBe(join(folder, 'report (2).pdf'));
  await rest();
  expect(existsSync(join(folder, 'report (2).pdf'))).toBe(false);
  expect(readFileSync(first!, 'utf8')).toBe('one');
  expect(await tell({ action: 'list' })).toMatchObject([{ download: { name: 'report (2).pdf', state: 'failed' } }]);
  save('b.txt', 'saved');
  await expect.poll(() => tell({ action: 'list' })).toMatchObject([{ download: { name: 'b.txt', state: 'saved' } }]);
  // Agents change what lies in the workspace, and get files of their own there.
  appendFileSync(join(folder, 'b.txt'), 'more');
  agents.add(news.id);
  save('setup.exe', 'saved');
  const ofAgent = { name: 'setup.exe', state: 'saved', inWorkspace: true };
  await expect.poll(() => tell({ action: 'list' })).toMatchObject([{ download: ofAgent }]);
  expect(readdirSync(join(data, 'Downloads')).sort()).toEqual(['b.txt', 'report.pdf']);
  expect(readFileSync(join(data, 'Downloads', 'b.txt'), 'utf8')).not.toContain('more');
});

test('each file tells how it ended, whatever its tab does meanwhile, and is shown under the name that it has', async () => {
  const { tell, websites, data, revealed, sent } = await openWindow();
  await tell({ action: 'show', id: news.id, bounds: at });
  const [tab] = websites.tabs;
  const ends = Array.from({ length: 3 }, () => deferred<'saved' | 'failed'>());
  for (const { promise } of ends)
    writeFileSync(websites.options.onDownload!({ tab: tab!, name: 'plan.txt', done: promise })!, '');
  mkdirSync(join(data, 'Downloads'));
  writeFileSync(join(data, 'Downloads', 'plan.txt'), 'of last year');
  const told = () => sent.filter(({ channel }) => channel === 'workspace-browser:download').map(({ value }) => value);
  const end = async (file: number, state: 'saved' | 'failed') => {
    const before = told().length;
    ends[file]?.resolve(state);
    await expect.poll(() => told().length).toBe(before + 1);
  };
  await end(2, 'saved');
  await end(1, 'failed');
  await tell({ action: 'close', id: news.id });
  await end(0, 'saved');
  expect(told()).toMatchObject([
    { file: 2, name: 'plan (2).txt', state: 'saved' },
    { file: 1, state: 'failed' },
    { file: 0, name: 'plan (3).txt', state: 'saved' },
  ]);
  await tell({ action: 'reveal', file: 2 });
  expect(revealed).toEqual([join(data, 'Downloads', 'plan (2).txt')]);
  rmSync(join(data, 'Downloads', 'plan (3).txt'));
  await expect(tell({ action: 'reveal', file: 0 })).rejects.toThrow('plan (3).txt is no longer there.');
});

test.each([
  [{ action: 'layout', spaces: {} }, 'Invalid browser command.'],
  [{ action: 'close', id: 'tasks' }, 'Invalid browser command.'],
  [{ action: 'show', id: 'web-a', bounds: { ...at, width: 0 } }, 'Invalid browser viewport.'],
  [{ action: 'open', id: 'web-a', url: 'file:///etc/passwd' }, 'Use an HTTP or HTTPS address without credentials.'],
  [{ action: 'reopen', space: '__proto__' }, 'Invalid browser space.'],
])('%j is refused', async (command, text) => {
  const { tell } = await openWindow({});
  await expect(tell(command as WebTabCommand)).rejects.toThrow(text);
});

test('a page that waits for an answer holds up no picture', async () => {
  const { tell, websites, browser } = await openWindow();
  await tell({ action: 'show', id: news.id, bounds: at });
  const never = () => new Promise<never>(() => {});
  Object.assign(websites.tabs[0]!, { capture: never, devtools: { call: never } });
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const refused = expect(browser.capture(news.id)).rejects.toThrow('This page cannot be captured right now.');
  const all = expect(browser.pictures()).resolves.toEqual([]);
  await vi.advanceTimersByTimeAsync(5000);
  vi.useRealTimers();
  await Promise.all([refused, all]);
});

test('what the person writes on a website is not lost with memory or an update while they look elsewhere', async () => {
  const { tell, browser, clock, written, unsent } = await openWindow({
    global: { tabs: ['a', 'b', 'c'].map((name) => ({ id: `web-${name}`, url: `https://${name}.example/` })) },
  });
  for (const id of ['web-a', 'web-b', 'web-c']) await tell({ action: 'show', id, bounds: at });
  const mayUpdate = () => browser.mayGo('update by itself');
  expect(await mayUpdate()).toBe(true);
  written.add('web-a');
  clock.advance(24 * 3_600_000);
  expect([await mayUpdate(), await browser.relieve()]).toEqual([false, 1]);
  written.clear();
  unsent.add('web-a');
  expect([await mayUpdate(), await browser.relieve()]).toEqual([false, 0]);
  unsent.clear();
  clock.advance(3 * 3_600_000);
  expect([await mayUpdate(), await browser.relieve()]).toEqual([true, 1]);
});

test('the person decides whether unsent words go with the app, and no agent closes their tab', async () => {
  const { tell, browser, runtime, unsent, written } = await openWindow();
  await tell({ action: 'show', id: news.id, bounds: at });
  written.add(news.id);
  const ask = vi.fn(async () => false);
  // Who quits is not asked about a word in a search field; who restarts expects their websites to be there again.
  expect([await browser.mayGo('quit', ask), await browser.mayGo('window closed')]).toEqual([true, false]);
  expect([await browser.mayGo('update', ask), ask.mock.calls.splice(0)]).toEqual([false, [[['example.com']]]]);
  unsent.add(news.id);
  expect(await browser.mayGo('quit', ask)).toBe(false);
  expect(ask.mock.calls).toEqual([[['example.com']]]);
  ask.mockResolvedValue(true);
  expect([await browser.mayGo('update', ask), await browser.mayGo('app must end')]).toEqual([true, true]);
  expect(await browser.forOthers.close(news.id, false)).toBe(false);
  await rest();
  expect(runtime.ids()).toContain(news.id);
});

test('websites that somebody uses outlive a window that crashes', async () => {
  const { tell, browser, played, websites, written } = await openWindow();
  await tell({ action: 'show', id: news.id, bounds: at });
  written.add(news.id);
  played.window.destroy();
  expect([websites.isClosed, websites.tabs[0]?.parked]).toEqual([false, { paints: false }]);
  browser.attach(playedWindow().window);
  await tell({ action: 'show', id: news.id, bounds: at });
  expect(websites.tabs).toMatchObject([{ at, loaded: [news.url] }]);
});

test('memory is given back, but not by what somebody sees, hears or saves', async () => {
  const { tell, websites, browser, clock } = await openWindow({
    global: { tabs: ['a', 'b', 'c', 'd'].map((name) => ({ id: `web-${name}`, url: `https://${name}.example/` })) },
  });
  for (const id of ['web-a', 'web-b', 'web-c', 'web-d']) await tell({ action: 'show', id, bounds: at });
  websites.tabs[0]?.move({ audible: true });
  browser.forOthers.page('web-b');
  const read = 'https://c.example/login-history?of=2026';
  websites.tabs[2]?.move({ url: read }, 'navigated');
  expect(await browser.relieve()).toBe(1);
  expect((await tell({ action: 'list' })).map(({ restored }) => restored)).toEqual([
    undefined,
    undefined,
    true,
    undefined,
  ]);
  clock.advance(11 * 60_000);
  expect(await browser.relieve()).toBe(1);
  // It comes back as it was, though no such address may be stored.
  await tell({ action: 'show', id: 'web-c', bounds: at });
  expect(websites.tabs.at(-1)?.state.url).toBe(read);
});
