import { expect, test } from 'vitest';
import { openSideTab } from '../open-side-tab.test-support.ts';
import { compareLooks } from './compare-looks.ts';
import { evaluateExpression } from './evaluate-expression.ts';
import { elementOf } from './page-element.ts';
import { takeSnapshot } from './take-snapshot.ts';
import { describeElement, guardElement } from './touched-element.ts';

const withoutRefs = (lines: readonly string[]) => lines.map((line) => line.replace(/ \[ref=\w+\]/, ''));

test('an outline says what a person sees, without boxes and without saying it twice', async () => {
  const { open, load, evaluate } = await openSideTab({
    '/': `<title>Shop</title>
      <div><h2>Boots</h2> <p>For <b>cold</b> days</p></div>
      <button><span>Buy</span> <i>now</i></button> <button aria-label='Say "hi" \\'>x</button>
      <a href="/next?token=abcdef&page=2">Next</a> <a href="https://other.example/">Away</a>
      <label>Size <select><option>38<option selected>39</select></label>
      <input type=checkbox checked aria-label=Gift> <input type=range min=0 max=9 value=4 aria-label=Width>
      <input value=Mara aria-label=Name readonly> <input type=password aria-label=Word> <textarea aria-label=Note required>Hello
        there</textarea>
      <div contenteditable role=textbox aria-label=Letter><p>Dear Ben,</p><p>hello</p></div>
      <div aria-hidden=true>Unseen</div> <div role=group>In a group</div>`,
  });
  await load('/');
  const first = await takeSnapshot(open);
  expect(withoutRefs(first.snapshot.lines)).toEqual([
    '- heading "Boots" [level=2]',
    '- paragraph: For cold days',
    '- button "Buy now"',
    '- button "Say \\"hi\\" \\\\"',
    '  - text: x',
    '- link "Next" [url=/next?token=hidden&page=2]',
    '- link "Away" [url=https://other.example/]',
    '- combobox "Size" [expanded=false]: 39',
    '  - option "38"',
    '  - option "39" [selected]',
    '- checkbox "Gift" [checked]',
    '- slider "Width": 4',
    '- textbox "Name" [readonly]: Mara',
    '- textbox "Word"',
    String.raw`- textbox "Note" [required]: "Hello\n        there"`,
    '- textbox "Letter": "Dear Ben,\\n\\nhello"',
    '- text: In a group',
  ]);

  await evaluate(`document.title = 'Shop 2'; document.querySelector('h2').textContent = 'Shoes'`);
  const { text } = compareLooks(first.look, (await takeSnapshot(open)).look);
  expect(text.split('\n').map((line) => line.replace(/ \[ref=\w+\]/, ''))).toEqual([
    'Title: "Shop 2"',
    'Added:',
    '- heading "Shoes" [level=2]',
    'Removed:',
    '- heading "Boots" [level=2]',
  ]);
}, 60_000);

test('a script gives what its promise comes to', async () => {
  const { open, load } = await openSideTab({ '/': '<title>Shop</title>', '/price': '{"eur":5}' });
  await load('/');
  const cases = [
    [`fetch('/price').then((answer) => answer.json())`, '{\n "eur": 5\n}'],
    [`(await fetch('/price')).status`, '200'],
    ['document.title', '"Shop"'],
    ['Promise.resolve()', 'undefined'],
  ] as const;
  for (const [expression, value] of cases) expect(await evaluateExpression(open, expression)).toBe(value);
  await expect(evaluateExpression(open, `Promise.reject(new Error('sold out'))`)).rejects.toThrow('sold out');
}, 60_000);

test('a page asks for a person only where it shows the question', async () => {
  const { open, load } = await openSideTab({
    '/': '<iframe title=reCAPTCHA src=//other/badge></iframe>',
    '/badge': 'protected by reCAPTCHA',
    '/check': '<object data=/asks></object>',
    '/asks': '<input type=checkbox aria-label="I am not a robot">',
  });
  for (const [path, asks] of [
    ['/', false],
    ['/check', true],
  ] as const) {
    await load(path);
    expect((await takeSnapshot(open)).human).toBe(asks);
  }
}, 60_000);

test('an agent presses in the frame of another site what was agreed to, and nothing else', async () => {
  const { open, cdp, load, click } = await openSideTab({
    '/': '<iframe src=//other/pay style="position: absolute; left: 0; top: 100px; border: 0"></iframe>',
    '/pay': '<button onclick="this.after(`Paid. `)">Pay 5 €</button>',
  });
  await load('/');
  const refOf = async (name: string) => {
    const { refs } = (await takeSnapshot(open)).snapshot;
    return [...refs].find(([, element]) => element.name === name)?.[0] ?? '';
  };
  await expect.poll(() => refOf('Pay 5 €')).toMatch(/^f\d+s\d+$/);
  const ref = await refOf('Pay 5 €');
  const { session, objectId } = await elementOf(open, ref, 'test');
  const point = { x: 20, y: 115 };
  expect(await describeElement(cdp, { point })).toMatchObject({
    role: 'button',
    name: 'Pay 5 €',
    address: expect.stringContaining('/pay'),
  });

  const pressAs = async (name: string, change?: string) => {
    const guard = await guardElement(cdp, { point }, { name });
    if (change) await session.callOn(objectId, (button, text) => void (button && (button.textContent = text)), change);
    await click(point);
    return guard?.end();
  };
  expect(await pressAs('Pay 5 €')).toBe(false);
  expect(await pressAs('Pay 5 €', 'Pay 500 €')).toBe(true);
  const said = await session.callOn(objectId, (button) => button?.parentElement?.textContent);
  expect(said?.match(/Paid/g)).toHaveLength(1);

  // Another document has other elements under the same numbers.
  await load('/');
  await expect(elementOf(open, ref, 'test')).rejects.toThrow(`The element ${ref} is not on the page any more`);
}, 60_000);

test('what a frame of another site shows is read with the page, but not what it hides', async () => {
  const { cdp, load } = await openSideTab({
    '/': '<p>Total 45.00 €</p> <button>Finish</button> <iframe src=//other/card></iframe>',
    '/card': 'Visa ending in 1234 <p hidden>Not seen</p>',
  });
  await load('/');
  const frames = async () => (await describeElement(cdp, { point: { x: 20, y: 60 } }))?.frames;
  await expect.poll(frames).toEqual([{ address: expect.stringContaining('/card'), text: 'Visa ending in 1234' }]);
}, 60_000);

test('a huge page is read from its top, while this process goes on with other work', async () => {
  const { open, load } = await openSideTab({
    '/': `<ul></ul><script>
      const items = Array.from({ length: 12000 }, (_, at) => '<li><a href="/' + at + '">Item ' + at + '</a> <b>new</b></li>');
      document.querySelector('ul').innerHTML = items.join('');
    </script>`,
  });
  await load('/');
  // In processor time: a busy machine keeps everything waiting.
  let last = process.cpuUsage();
  let longest = 0;
  const watch = setInterval(() => {
    const { user, system } = process.cpuUsage(last);
    longest = Math.max(longest, (user + system) / 1000);
    last = process.cpuUsage();
  }, 1);
  const { snapshot } = await takeSnapshot(open);
  clearInterval(watch);
  expect(snapshot.lines.slice(0, 3).join('\n')).toContain('link "Item 0"');
  expect(snapshot.lines.at(-1)).toContain('cut at 24000 characters');
  expect(snapshot.lines.join('\n').length).toBeGreaterThan(23_000);
  // Reading all of it at once holds everything for more than a second.
  expect(longest).toBeLessThan(400);
}, 120_000);
