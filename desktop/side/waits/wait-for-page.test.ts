import { expect, test } from 'vitest';
import { openSideTab } from '../open-side-tab.test-support.ts';
import { cancelWork, waitForPage } from './wait-for-page.ts';

const page = `<h1>Shop</h1><p id="state">Loading</p><iframe src="//other/frame"></iframe>`;
const frame = `<input type="submit" id="go" value="Wait">`;
const soon = (change: string, ms = 300) => `setTimeout(() => { ${change} }, ${ms})`;

test('a wait ends when all that was asked for holds at once', async () => {
  const { tab, open, load, evaluate, cdp } = await openSideTab({ '/': page, '/frame': frame, '/done': 'Thank you' });
  await load('/');
  const wait = (asked: Parameters<typeof waitForPage>[1]) => waitForPage(open, { timeoutMs: 8000, ...asked }, 'ann');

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
  const others = waitForPage(open, { text: 'never', timeoutMs: 500 }, 'bob');
  await new Promise((next) => setTimeout(next, 100));
  cancelWork(tab, 'ann');
  expect(await endless).toEqual({ ok: false, error: 'Stopped.' });
  expect(await others).toMatchObject({ error: expect.stringContaining('Waited 0.5 s') });

  await load('/');
  await expect.poll(() => cdp.all().length).toBe(2);
  void cdp
    .all()[1]
    ?.inWorld('for (;;);')
    .catch(() => {});
  expect(await wait({ text: 'Shop', gone: 'Nowhere' })).toMatchObject({ ok: true });
}, 60_000);

test('a wait guesses nothing that the person wrote where only they may read', async () => {
  const { open, load, evaluate, press } = await openSideTab({
    '/': `<p>Notes for you</p> <div contenteditable id=pin aria-label="Password"></div> <p id=copy></p>
      <textarea id=area aria-label="Recovery password"></textarea> <iframe src=/frame></iframe>
      <script>oninput = () => {
        copy.textContent = area.value;
        history.replaceState(0, '', '/?of=' + pin.textContent);
      }</script>`,
    '/frame': '<div contenteditable id=inner aria-label="Password">within-frames-3</div>',
  });
  await load('/');
  const isThere = async (wait: Parameters<typeof waitForPage>[1]) =>
    (await waitForPage(open, { timeoutMs: 600, ...wait }, 'ann')).ok;
  const guess = waitForPage(open, { text: 'hunt', timeoutMs: 3000 }, 'ann');
  for (const [field, secret] of Object.entries({ pin: 'hunter-2-x', area: 'battery-4-y' })) {
    await evaluate(`${field}.focus()`);
    for (const key of secret) await press(key);
  }
  expect(await evaluate('document.body.innerText + location')).toMatch(/hunter-2-x.*battery-4-y.*of=hunter-2-x/s);
  expect(await guess).toMatchObject({ ok: false });
  const guesses = [{ text: 'hunter' }, { text: 'batte' }, { text: 'within-f' }, { url: '?of=hunt' }];
  expect(await Promise.all(guesses.map(isThere))).toEqual([false, false, false, false]);
  expect(await isThere({ text: 'notes', gone: 'hunter', url: '?of=' })).toBe(true);
}, 60_000);
