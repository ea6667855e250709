import { expect, test } from 'vitest';
import type { SideStep } from '../../../common/browser/side-request.ts';
import { type NamedStep, openActingTab } from './acting-tab.test-support.ts';

type Case = [action: SideStep['action'], step: NamedStep, shown: string, value: unknown];

const shop = `<body style="margin: 0"><script>log = []; take = () => log.splice(0).join()</script>
  <button onclick="log.push('bought')">Buy <b>now</b></button> <input aria-label="Name" id="name">
  <textarea aria-label="Note" id="note">old</textarea> <div contenteditable role="textbox" aria-label="Story" id="story">Once</div>
  <input type="date" aria-label="Day" id="day"> <input type="number" aria-label="Count" id="count"> <input type="range" aria-label="Size" id="size">
  <form action="/pay"><input required aria-label="Street"><button>Order</button></form>
  <select aria-label="Fruit" id="fruit"><option>Pear</option><option value="a"> Apple </option></select>
  <label><input type="checkbox" id="gift">Gift</label>
  <div role="switch" aria-checked="false" aria-label="Dark" id="dark"
    onclick="this.ariaChecked = this.ariaChecked !== 'true'">o</div>
  <div tabindex="0" role="application" aria-label="Pad" style="height: 20px" onkeydown="log.push(event.key)">pad</div>
  <div style="position: absolute; left: 0; top: 400px" aria-label="Cookies">We ask for cookies</div>
  <button style="position: absolute; left: 10px; top: 400px; z-index: -1">Under</button>
  <div style="height: 2000px"></div>
  <button draggable="true" ondragend="log.push('ended')">Card</button>
  <button ondragover="event.preventDefault()" ondrop="log.push('dropped')">Basket</button>
  <iframe srcdoc="<button onclick='parent.log.push(1)'>Inner</button>"></iframe>
  <iframe src="//other/pay" style="border: 9px solid; transform: scale(0.8)"></iframe>`;
const pay = `<div style="height: 500px"></div><button onclick="this.textContent = 'Paid'">Pay</button><input aria-label="Card number">`;

test('a step does what a person’s hand would', async () => {
  const { named, run, evaluate, refOf } = await openActingTab({ '/': shop, '/pay': pay });
  const cases: Case[] = [
    ['click', { on: 'Buy now' }, 'take()', 'bought'],
    ['double_click', { on: 'Buy now' }, 'take()', 'bought,bought'],
    ['fill', { on: 'Name', value: 'Zoë 😀' }, 'document.getElementById("name").value', 'Zoë 😀'],
    ['type', { on: 'Name', value: '!' }, 'document.getElementById("name").value', 'Zoë 😀!'],
    ['fill', { on: 'Note', value: '' }, 'note.value', ''],
    ['fill', { on: 'Story', value: 'The end' }, 'story.textContent', 'The end'],
    ['fill', { on: 'Day', value: '2026-02-03' }, 'day.value', '2026-02-03'],
    ['type', { on: 'Day', value: '2027-03-12' }, 'day.value', '2027-03-12'],
    ['type', { on: 'Count', value: '1.234,5' }, 'count.value', '1234.5'],
    ['fill', { on: 'Size', value: '70' }, 'size.value', '70'],
    ['select', { on: 'Fruit', value: 'APPLE' }, 'fruit.value', 'a'],
    ['check', { on: 'Gift' }, 'gift.checked', true],
    ['check', { on: 'Dark' }, 'dark.ariaChecked', 'true'],
    ['type', { on: 'Pad', value: 'a b\n' }, 'take()', 'a, ,b,Enter'],
    ['press', { key: 'Shift+a' }, 'take()', 'Shift,A'],
    ['drag', { on: 'Card', to: 'Basket' }, 'take()', 'dropped,ended'],
    ['click', { on: 'Inner' }, 'take()', '1'],
    ['scroll', { dy: -300 }, 'scrollY > 0', true],
  ];
  for (const [action, step, shown, value] of cases) {
    const answer = await run(await named(action, step));
    expect({ action, step, answer, value: await evaluate(shown) }).toEqual({ action, step, answer: 'done', value });
  }
  expect(await run(await named('click', { on: 'Pay' }))).toBe('done');
  expect(await refOf('Paid')).toMatch(/^f/);
}, 120_000);

test('what a step can’t do is said, and nothing is pressed in its place', async () => {
  const { named, run, evaluate } = await openActingTab({ '/': shop });
  const cases: [SideStep['action'], NamedStep, string][] = [
    ['click', { on: 'Under' }, 'lies under "Cookies" – nothing was pressed.'],
    ['click', { x: 5000, y: 3 }, 'The point 5000,3 is outside the visible page'],
    ['fill', { on: 'Buy now', value: 'x' }, 'is not a text field – click it, or use select or check.'],
    ['fill', { on: 'Day', value: '12.05.1977' }, 'did not take the value "12.05.1977". It takes year-month-day'],
    ['fill', { on: 'Count', value: '1,250' }, '"1,250" may be 1250 or 1,25 – nothing was entered.'],
    ['type', { on: 'Fruit', value: 'Pear' }, 'is a list box: use select.'],
    ['click', { on: 'Order' }, 'The form was not sent – "Street": '],
    ['press', { on: 'Street', key: 'Enter' }, 'The form was not sent – "Street": '],
    ['fill', { on: 'Count', value: 'two' }, 'did not take the value "two".'],
    ['select', { on: 'Fruit', value: 'Plum' }, 'No option matches "Plum" (options: "Pear", "Apple").'],
    ['check', { on: 'Buy now' }, 'is not a checkbox, switch or radio button – click it instead.'],
    ['press', { key: 'Hyper' }, 'Unknown key "Hyper"'],
    ['forward', {}, 'There is no page to go forward to.'],
    ['drag', { on: 'Card', toX: 30, toY: 10 }, 'was not in view'],
  ];
  for (const [action, step, answer] of cases) expect(await run(await named(action, step))).toContain(answer);
  expect(await run({ action: 'click', ref: 's999' })).toBe(
    'The element s999 is not on the page any more – take a new snapshot.',
  );
  expect(await evaluate('take()')).toBe('');
}, 60_000);

test('a page that asks something ends the step, and only the answer that was agreed to', async () => {
  const page = `<script>log = []</script><button onclick="log.push(confirm('Send it?'))">Send</button>
    <div tabindex="0" role="application" aria-label="Pad" onkeydown="log.push(event.key); if (event.key === 'b') alert('b!')">pad</div>`;
  const { tab, named, run, evaluate } = await openActingTab({ '/': page });
  const pad = await named('type', { on: 'Pad', value: 'abcd' });
  const send = await named('click', { on: 'Send' });
  expect(await run(send)).toBe('done');
  expect(tab.dialog).toEqual({ type: 'confirm', message: 'Send it?' });
  expect(await run(send)).toBe(
    'A confirm dialog is open ("Send it?") – press Enter to accept or Escape to dismiss it.',
  );
  expect(await run({ action: 'press', key: 'Enter', asks: '' })).toContain('nothing was done');
  expect(await run({ action: 'press', key: 'Enter', asks: 'Send it?' })).toBe('done');
  expect(await run(pad)).toContain('Only 2 of 4 characters were typed. A alert dialog is open ("b!")');
  expect(await run({ action: 'press', key: 'Escape' })).toBe('done');
  expect(await evaluate('log.join()')).toBe('true,a,b');
}, 60_000);

test('the answer to a form is not sent again', async () => {
  const form = '<form method="post" action="/order"><button>Order</button></form>';
  const { named, run, evaluate } = await openActingTab({ '/': form, '/order': 'Thank you' });
  expect(await run(await named('click', { on: 'Order' }))).toBe('done');
  await expect.poll(() => evaluate('document.body.textContent')).toBe('Thank you');
  expect(await run({ action: 'reload' })).toContain('loading it again would send the form again');
  expect(await run({ action: 'back' })).toBe('done');
}, 60_000);

test('a step that loses its tab may have run', async () => {
  const page = `<button onclick="go()">Pay</button>`;
  const { tab, named, run, evaluate } = await openActingTab({ '/': page });
  const pay = await named('click', { on: 'Pay' });
  await evaluate('go = () => { for (;;); }');
  const running = run(pay);
  await expect.poll(() => tab.usedAt).toBeGreaterThan(0);
  tab.cdp.tab.close();
  expect(await running).toBe('The tab closed during this step, so it may have run. I look before I repeat it.');
}, 60_000);
