import { expect, onTestFinished, test, vi } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { webSites } from '../../../runtime/browser/browser.test-support.ts';
import { FakeWebTab } from '../../platform/fake/fake-web-tabs.ts';
import { playedTabs } from '../played-tabs.test-support.ts';
import { SideTabSession } from '../session/side-tab-session.ts';
import { SideCast } from './side-cast.ts';

const page = `<title>Till</title><body style="margin:0"><input autofocus style="position:fixed;inset:0 0 auto;height:40px">
  <button style="position:fixed;inset:50px 0 auto;height:40px" onclick="this.textContent = confirm('Pay?') ? 'Paid' : 'Kept'">Pay</button>`;

const mouse = (type: string, y: number) => ({
  method: 'Input.dispatchMouseEvent',
  params: { type, x: 20, y, button: 'left', clickCount: 1 },
});
const press = (y: number) => [mouse('mousePressed', y), mouse('mouseReleased', y)];

test('a person on another device watches a tab and steers it', async () => {
  const { at } = await webSites((path) => (path === '/next' ? '<title>Next</title>' : page));
  const { ask, show, cast, updates, uses, side, saves } = playedTabs();
  const { id: tab, web } = await show(at('1'));
  const lastPage = () => updates.at(-1)?.page;

  expect(await cast.cast({ tab, on: true })).toMatchObject({ ok: true, page: { url: at('1') } });
  expect(cast.watched(tab)).toBe(true);
  const pictures = () => updates.filter(({ frame }) => frame);
  expect(pictures()).toMatchObject([{ tab, live: true, frame: { data: expect.any(String) } }]);
  await cast.input({ tab, commands: press(20) });
  await cast.input({ tab, commands: [{ method: 'Input.insertText', params: { text: 'Two cups' } }] });
  await expect.poll(() => pictures().length).toBeGreaterThan(1);
  await expect.poll(lastPage).toMatchObject({ editing: expect.any(Number) });
  expect(uses).toEqual([]);

  await cast.input({ tab, commands: press(70) });
  await expect.poll(lastPage).toMatchObject({ dialog: { type: 'confirm', message: 'Pay?' } });
  await expect(cast.input({ tab, commands: press(20) })).rejects.toThrow('answer it first');
  await cast.nav({ tab, dialog: 'accept' });
  await expect.poll(async () => (await ask({ action: 'text' })).text).toContain('Paid');

  await cast.nav({ tab, url: at('1', '/next') });
  await expect.poll(lastPage).toMatchObject({ title: 'Next' });
  await cast.nav({ tab, action: 'back' });
  await expect.poll(lastPage).toMatchObject({ url: at('1') });

  saves({ file: 4, name: 'bill.pdf', state: 'saving' });
  saves({ file: 4, name: 'bill.pdf', state: 'saved' });
  await expect.poll(lastPage, { timeout: 5000 }).toMatchObject({ saved: { file: 4, name: 'bill.pdf', failed: false } });

  await cast.cast({ tab, on: false });
  expect(cast.watched(tab)).toBe(false);
  const use = async () => {
    await web.devtools.call('Input.dispatchMouseEvent', mouse('mousePressed', 20).params);
    return uses.length;
  };
  await expect.poll(use).toBeGreaterThan(0);
  side.dispose();
});

test('whoever was shown one site of a tab stays there, whatever they press', async () => {
  const { at, hits } = await webSites((path, { host }) => {
    if (path === '/hop') return { to: at('2', '/hopped') };
    const way = (what: string, y: number) => `style="position:fixed;left:0;width:300px;height:40px;top:${y}px" ${what}`;
    return `<title>${host}</title><a ${way(`href="${at('2', '/link')}"`, 0)}>1</a><a ${way('href="/hop"', 50)}>2</a>
      <a ${way(`href="${at('2', '/tab')}" target="_blank"`, 100)}>3</a>
      <button ${way(`onclick="frame.src = '${at('2', '/frame')}'"`, 150)}>4</button>
      <a ${way('href="/used"', 200)}>5</a>
      <iframe id="frame" src="${host === '127.0.0.1' && at('3')}" ${way('', 250)}></iframe>`;
  });
  const { show, cast, side, updates } = playedTabs();
  const { id: tab, web } = await show(at('2'));
  await web.load(at('1'));
  const site = '127.0.0.1';
  await cast.cast({ tab, on: true });
  await expect.poll(() => updates.findLast(({ frame }) => frame)?.frame).toMatchObject({ site });
  hits.length = 0;
  const only = 'Only 127.0.0.1 is shared with you';
  await expect(cast.nav({ tab, url: at('2'), site })).rejects.toThrow(only);
  await expect(cast.nav({ tab, action: 'back', site })).rejects.toThrow(only);
  for (const y of [20, 70, 120, 170]) await cast.input({ tab, commands: press(y), site });
  // The page brought a frame along.
  await expect(cast.input({ tab, commands: press(270), site })).rejects.toThrow(only);
  await cast.input({ tab, commands: press(220), site });
  await expect.poll(() => hits).toContain('127.0.0.1/used');
  await expect.poll(() => web.state.url).toBe(at('1', '/used'));
  expect(hits.filter((hit) => hit.startsWith('127.0.0.2'))).toEqual([]);

  // The owner goes on to another site with it.
  await cast.nav({ tab, url: at('2') });
  await expect(cast.input({ tab, commands: press(220), site })).rejects.toThrow(only);
  side.dispose();
});

test('another device asks for nothing but what a person does', async () => {
  const { show, cast, side } = playedTabs();
  const { id: tab } = await show('about:blank');
  const refused = [
    cast.input({ tab, commands: [{ method: 'Runtime.evaluate', params: { expression: '1' } }] }),
    cast.input({ tab, commands: [] }),
    cast.nav({ tab, url: 'file:///etc/passwd' }),
    cast.nav({ tab, url: 'javascript:alert(1)' }),
    cast.nav({ tab, action: 'back', dialog: 'accept' }),
    cast.cast({ tab, on: true, view: { width: 9, height: 9 } }),
    cast.cast({ tab: 'web-9', on: true }),
  ];
  for (const one of refused) await expect(one).rejects.toThrow();
  side.dispose();
});

test('whoever watches a page that hangs is told so, until it answers again', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const web = new FakeWebTab();
  const { answers } = web.devtools;
  const answer = () => {
    answers.set('Page.captureScreenshot', () => ({ data: 'picture' }));
    answers.set('Runtime.evaluate', () => ({ result: { value: [800, 600, 1] } }));
  };
  answer();
  const tab = new SideTabSession('web-1', web, { onPerson() {}, onPick() {} });
  const updates: JsonObject[] = [];
  const side = { watched: () => tab, personUsed() {}, async guestUses() {} };
  const cast = new SideCast({ side, tabs: () => undefined, send: (update) => void updates.push(update) });
  const watch = () => cast.cast({ tab: 'web-1', on: true });
  await watch();
  for (const method of ['Page.captureScreenshot', 'Runtime.evaluate']) answers.set(method, () => new Promise(() => {}));
  await vi.advanceTimersByTimeAsync(20_000);
  expect(updates.at(-1)).toMatchObject({ live: false, error: expect.stringContaining('hangs') });
  await expect(watch()).rejects.toThrow('hangs');
  answer();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(updates.at(-1)).toMatchObject({ live: true });
  expect(await watch()).toMatchObject({ ok: true });
  cast.stopAll();
});
