import { expect, test } from 'vitest';
import { webSites } from '../../../runtime/browser/browser.test-support.ts';
import { playedTabs } from '../played-tabs.test-support.ts';

const page = `<title>Till</title><body style="margin:0"><input autofocus style="position:fixed;inset:0 0 auto;height:40px">
  <button style="position:fixed;inset:50px 0 auto;height:40px" onclick="this.textContent = confirm('Pay?') ? 'Paid' : 'Kept'">Pay</button>`;

const mouse = (type: string, y: number) => ({
  method: 'Input.dispatchMouseEvent',
  params: { type, x: 20, y, button: 'left', clickCount: 1 },
});
const press = (y: number) => [mouse('mousePressed', y), mouse('mouseReleased', y)];

test('a person on another device watches a tab and steers it', async () => {
  const { at } = await webSites((path) => (path === '/next' ? '<title>Next</title>' : page));
  const { ask, show, cast, updates, side } = playedTabs();
  const { id: tab } = await show(at('1'));
  const lastPage = () => updates.at(-1)?.page;

  expect(await cast.cast({ tab, on: true })).toMatchObject({ ok: true, page: { url: at('1') } });
  expect(cast.watched(tab)).toBe(true);
  const pictures = () => updates.filter(({ frame }) => frame);
  expect(pictures()).toMatchObject([{ tab, live: true, frame: { data: expect.any(String) } }]);
  await cast.input({ tab, commands: press(20) });
  await cast.input({ tab, commands: [{ method: 'Input.insertText', params: { text: 'Two cups' } }] });
  await expect.poll(() => pictures().length).toBeGreaterThan(1);
  await expect.poll(lastPage).toMatchObject({ editing: expect.any(Number) });

  await cast.input({ tab, commands: press(70) });
  await expect.poll(lastPage).toMatchObject({ dialog: { type: 'confirm', message: 'Pay?' } });
  await expect(cast.input({ tab, commands: press(20) })).rejects.toThrow('answer it first');
  await cast.nav({ tab, dialog: 'accept' });
  await expect.poll(async () => (await ask({ action: 'text' })).text).toContain('Paid');

  await cast.nav({ tab, url: at('1', '/next') });
  await expect.poll(lastPage).toMatchObject({ title: 'Next' });
  await cast.nav({ tab, action: 'back' });
  await expect.poll(lastPage).toMatchObject({ url: at('1') });

  await cast.cast({ tab, on: false });
  expect(cast.watched(tab)).toBe(false);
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
