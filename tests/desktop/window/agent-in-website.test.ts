import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { SideStep } from '../../../common/browser/side-request.ts';
import { errorText } from '../../../common/errors.ts';
import { runStep } from '../../../desktop/side/acting/run-step.ts';
import { newStepGroup } from '../../../desktop/side/acting/step-groups.ts';
import { AgentMemory } from '../../../desktop/side/agent-memory.ts';
import { OpenTab } from '../../../desktop/side/guard/open-tab.ts';
import { playedTabs } from '../../../desktop/side/played-tabs.test-support.ts';
import { takeSnapshot } from '../../../desktop/side/reading/take-snapshot.ts';
import { SideTabSession } from '../../../desktop/side/session/side-tab-session.ts';
import { type SitePage, standInSite } from '../../support/stand-in-site.ts';
import { playScreen } from './play-screen.ts';
import { inPage, playWebsites } from './play-websites.ts';

const page = `<!doctype html><body style="margin: 0"><script>log = []</script>
  <button onclick="log.push('pressed')">Press</button> <input aria-label="Name" id="field"><br>
  <button draggable="true">Card</button> <button ondragover="event.preventDefault()" ondrop="log.push('dropped')">Basket</button>
  <div tabindex="0" role="application" aria-label="Pad" onkeydown="log.push(event.key)">pad</div>`;

test('an agent works in a website while the person writes in the app, and makes way for their hand', async () => {
  const screen = await playScreen();
  const site = await standInSite({ '/': page });
  const { tabs, typedInApp } = await playWebsites(screen.display);
  const web = tabs.open();
  web.place({ x: 300, y: 50, width: 400, height: 300 });
  await web.load(site.url);
  const heard: string[] = [];
  const tab = new SideTabSession('web-1', web, { onPerson: (_, { action }) => void heard.push(action), onPick() {} });
  const open = await OpenTab.enter(tab, { agent: { id: 'ann', name: 'Ann' } }, new AgentMemory());
  const context = { open, worker: 'ann', motion: 'glide' as const, group: newStepGroup(), moved() {} };
  const refs = new Map([...(await takeSnapshot(open)).snapshot.refs].map(([ref, { name }]) => [name, ref]));
  const run = (action: SideStep['action'], on?: string, more: Partial<SideStep> = {}) =>
    runStep(context, { action, ...(on && { ref: refs.get(on) }), ...more }).then(() => 'done', errorText);

  screen.press(40, 20);
  const words = 'the person writes on ';
  const writing = (async () => {
    for (const letter of words) {
      screen.hands('key', letter === ' ' ? 'space' : letter);
      await delay(20);
    }
  })();
  expect(await run('click', 'Press')).toBe('done');
  expect(await run('fill', 'Name', { value: 'Ann' })).toBe('done');
  expect(await run('type', 'Pad', { value: 'ab' })).toBe('done');
  expect(await run('drag', 'Card', { toRef: refs.get('Basket') })).toBe('done');
  expect(await run('press', 'Pad', { key: 'Control+t' })).toBe('done');
  expect(await run('right_click', 'Press')).toBe('done');
  await writing;
  expect(await inPage(web, '[field.value, ...log].join()')).toBe('Ann,pressed,a,b,dropped,Control,t');
  await expect.poll(typedInApp).toBe(words);
  expect(heard).toEqual([]);
  // The browser's own menu would lie over the website's right edge.
  expect(screen.color(715, 200)).toBe('#336699');

  web.setZoom(1.5);
  await delay(300);
  expect(await run('click', 'Press')).toBe('done');
  expect(await inPage(web, 'log.at(-1)')).toBe('pressed');
  web.park(true, { width: 500, height: 400 });
  await delay(300);
  expect(await run('click', 'Press')).toBe('done');
  expect(await inPage(web, 'log.slice(-2).join()')).toBe('pressed,pressed');

  web.place({ x: 300, y: 50, width: 400, height: 300 });
  await delay(300);
  screen.press(600, 300);
  await expect.poll(() => heard).toContain('click');
  expect(tab.personActive()).toBe(true);
}, 120_000);

test('only the server of the page itself asks for a sign-in, and an agent that goes there hears of it', async () => {
  const screen = await playScreen();
  const asks: SitePage = (response) =>
    response
      .writeHead(401, { 'www-authenticate': 'Basic realm="Home"' })
      .end('<script>top.postMessage(1, "*")</script>');
  const other = await standInSite({
    '/fetches': '<script>fetch("/router").then(() => top.postMessage(1, "*"))</script>',
    '/moves': '<script>location = "/router"</script>',
    '/router': asks,
  });
  const frames = ['fetches', 'moves'].map((name) => `<iframe src="${new URL(name, other.url)}"></iframe>`);
  const good = `<script>heard = 0; onmessage = () => heard++</script><h1>Good</h1>${frames.join('')}`;
  const site = await standInSite({ '/': good, '/router': asks });
  const { tabs } = await playWebsites(screen.display);
  const { ask, show } = playedTabs({ open: async () => tabs.open(), hold: (mayLoad) => tabs.holdDocuments(mayLoad) });
  const { web } = await show(site.url);
  await expect.poll(() => inPage(web, 'heard')).toBe(2);

  const go = (path: string) => ask({ action: 'open', url: new URL(path, site.url).href, newTab: false });
  const asked = { ok: false, error: expect.stringContaining('asks for a name and password') };
  expect(await go('/router')).toMatchObject(asked);
  expect(await ask({ action: 'snapshot' })).toMatchObject(asked);
  expect(await go('/')).toEqual(expect.objectContaining({ ok: true, text: expect.stringContaining('Good') }));
});
