import { expect, test } from 'vitest';
import { openSideTab } from '../open-side-tab.test-support.ts';

const page = `<style>body { margin: 0 } button { display: block; width: 200px; height: 40px }</style>
  <main class=shop><button class="buy big" onclick="document.title += '!'">Buy now</button></main> <div id=host></div>
  <script>
    host.attachShadow({ mode: 'open' }).innerHTML = '<button data-file="app/pay.tsx:12" style="font-weight: 700">Pay</button>';
    for (const name of ['click', 'mousedown']) addEventListener(name, () => (document.body.dataset.heard = name));
  </script>`;

test('the page tells who uses it, and what the person pins, while it hears nothing of a pin', async () => {
  const { cdp, reports, load, evaluate, click, press } = await openSideTab({ '/': page });
  await load('/');
  const [buy, pay] = [
    { x: 30, y: 20 },
    { x: 15, y: 60 },
  ];
  const told = async (k: string) => {
    await expect.poll(() => reports.some((report) => report.k === k)).toBe(true);
    return reports.splice(0).filter((report) => report.k === k);
  };
  await click(buy);
  await expect.poll(() => evaluate('document.title')).toBe('!');
  const target = { role: 'button', name: 'Buy now', sel: 'main.shop > button.buy' };
  expect(await told('in')).toContainEqual({ k: 'in', e: 'click', ago: expect.any(Number), ...buy, target });

  await evaluate('delete document.body.dataset.heard');
  expect(await cdp.ask('pick', [true, false])).toBe(true);
  await click(pay);
  const [pick] = await told('pick');
  expect(pick).toMatchObject({
    tag: 'button',
    text: 'Pay',
    src: 'app/pay.tsx:12',
    at: pay,
    st: { 'font-weight': '700' },
  });
  expect(pick).toHaveProperty('sel', expect.stringMatching(/^#host >>> /));
  expect(await evaluate('document.body.dataset.heard')).toBeUndefined();

  await cdp.ask('pick', [true, true]);
  await click(buy);
  expect(await evaluate('document.title')).toBe('!!');
  await cdp.ask('pick', [true, false]);
  await press('Escape');
  expect(await told('pick')).toEqual([{ k: 'pick', off: 1 }]);

  await cdp.ask('watch', [true]);
  await cdp.ask('cursor', ['a1', 'Mara', '#2f6fed', [{ ...buy, t: 0 }], true]);
  await click(buy);
  expect(await evaluate('document.title')).toBe('!!!');
  expect(await told('mut')).toHaveLength(1);
}, 60_000);
