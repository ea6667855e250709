import { expect, test } from 'vitest';
import { openSideTab } from '../open-side-tab.test-support.ts';
import { cancelWork, waitForPage } from './wait-for-page.ts';

const page = `<h1>Shop</h1><p id="state">Loading</p><iframe src="//other/frame"></iframe>`;
const frame = `<input type="submit" id="go" value="Wait">`;
const soon = (change: string, ms = 300) => `setTimeout(() => { ${change} }, ${ms})`;

test('a wait ends when all that was asked for holds at once', async () => {
  const { tab, load, evaluate, cdp } = await openSideTab({ '/': page, '/frame': frame, '/done': 'Thank you' });
  await load('/');
  const wait = (asked: Parameters<typeof waitForPage>[1]) => waitForPage(tab, { timeoutMs: 8000, ...asked }, 'ann');

  expect(await wait({ text: 'SHOP' })).toEqual({ ok: true, note: 'Already true: the text "SHOP" is on the page.' });
  const gone = wait({ text: 'Ready', gone: 'Loading' });
  await evaluate(soon(`state.textContent = 'Loading Ready'`, 50));
  await evaluate(soon(`state.textContent = 'Ready'`, 400));
  expect(await gone).toEqual({ ok: true, note: 'Now the text "Ready" is on the page, the text "Loading" is gone.' });
  expect(await evaluate('state.textContent')).toBe('Ready');

  const inFrame = wait({ text: 'go on' });
  await expect.poll(() => cdp.all().length).toBe(2);
  await cdp.all()[1]?.inWorld(soon(`go.value = 'Go on'; go.title = 'x'`));
  expect(await inFrame).toMatchObject({ ok: true });

  const next = wait({ url: '*/done', idle: true });
  await evaluate(soon(`location.href = '/done'`));
  expect(await next).toEqual({ ok: true, note: 'Now the address matches "*/done", the page is quiet.' });
  expect(await wait({ change: true, timeoutMs: 700 })).toEqual({
    ok: false,
    error: 'Waited 0.7 s – the page did not change.',
  });
  const endless = wait({ text: 'never' });
  const others = waitForPage(tab, { text: 'never', timeoutMs: 500 }, 'bob');
  await new Promise((next) => setTimeout(next, 100));
  cancelWork(tab, 'ann');
  expect(await endless).toEqual({ ok: false, error: 'Stopped.' });
  expect(await others).toMatchObject({ error: expect.stringContaining('Waited 0.5 s') });
}, 60_000);
