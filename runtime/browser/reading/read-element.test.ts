import { expect, test } from 'vitest';
import { agentBrowsers, ownBrowser, webSites } from '../browser.test-support.ts';
import { readElement } from './read-element.ts';

const mara = ownBrowser('mara');

const form = `<form><input name="to" value="dana"><input name="copies" type="number" value="1">
  <input name="fast" type="checkbox"><input name="pin" type="password"><input name="code" autocomplete="one-time-code">
  <input name="stamp" type="hidden"><textarea name="text">Hello</textarea><button>Send</button></form>`;

test('a yes for a form is one for what it says then, whom it goes to and how much', async () => {
  const { manager } = agentBrowsers();
  const { at } = await webSites(() => form);
  await manager.open(mara, { url: at('1') });
  const { page } = await manager.tabOf(mara);
  const read = async () =>
    JSON.stringify((await readElement(page, { action: 'click', target: { css: 'button' } }, 5000))?.fields);
  const changes = async (name: string) => {
    const before = await read();
    await page.evaluate(`{ const field = document.forms[0].${name}; field.value = '2'; field.checked = true }`);
    return (await read()) !== before;
  };
  const fields = ['to', 'copies', 'fast', 'text', 'pin', 'code', 'stamp'];
  const changed: string[] = [];
  for (const name of fields) if (await changes(name)) changed.push(name);
  expect(changed).toEqual(['to', 'copies', 'fast', 'text']);
});

const article = (name: string, pieces: number, price: number) =>
  `<div><div><a href="/p">${name}</a> <select aria-label="Pieces"><option>1</option><option selected>${pieces}</option></select>
    <button>Delete</button></div><div><span>€</span><span>${price}</span></div></div>`;
const pages: [read: string, page: string, facts: object][] = [
  [
    'the basket, wherever the page has it',
    `<main><section>${article('Blue cup', 2, 12)}${article('Red pot', 999, 40)}</section>
      <aside><p>Items: EUR 52.00</p><p>Order total: <b>EUR 56.90</b></p><button id="press">Buy</button></aside></main>
      <footer>More cups from 3 €</footer>`,
    { cart: ['Blue cup 2 € 12', 'Red pot 999 € 40', 'Items: EUR 52.00', 'Order total: EUR 56.90'] },
  ],
  [
    'one offer of many',
    `<div><h3>Cup</h3><p>5 €</p><button id="press">Buy</button></div><div><h3>Pot</h3><p>6 €</p><button>Buy</button></div>`,
    { cart: ['Cup 5 € Buy'] },
  ],
  [
    'whom a mail is for, of which only a badge tells',
    `<div role="dialog"><span data-hovercard-id="ben@shop.test">Ben</span><p contenteditable aria-label="Body">Hello</p>
      <div role="button" id="press">Send</div></div>`,
    {
      fields: [
        { label: 'Addresses', value: 'ben@shop.test' },
        { label: 'Body', value: 'Hello', long: true },
      ],
    },
  ],
  [
    'a text in a frame of its own, far from the button',
    `${'<div>'.repeat(5)}<button id="press">Send</button>${'</div>'.repeat(5)}
      <iframe title="Body" srcdoc="<body contenteditable>Hello</body>"></iframe>`,
    { pageFields: [{ label: 'Body', value: 'Hello', long: true }] },
  ],
  [
    'a text in a component of its own',
    `<form><div id="parts"></div><button id="press">Send</button></form>
      <script>parts.attachShadow({ mode: 'open' }).innerHTML = '<textarea>Hello</textarea>'</script>`,
    { fields: [{ value: 'Hello', long: true }] },
  ],
  [
    'a line for a chat',
    `<input placeholder="Message #general" value="Hello"><a href="#" id="press"></a>`,
    { role: 'button', fields: [{ label: 'Message #general', value: 'Hello', long: true }] },
  ],
];

test.each([
  ['fields for a card in a frame', '<iframe src="/fields"></iframe>', [{ takesCard: true }], false],
  ['fields for a card', '<input autocomplete="cc-number">', [], true],
  ['a form that is kept for later', '<div hidden><input autocomplete="cc-number"></div>', [], false],
  ['the button of a wallet', '<iframe title="Secure payment button" src="/"></iframe>', [], false],
])(
  'a page tells whether a card can be entered: %s',
  async (_name, page, frames, takesCard) => {
    const { manager } = agentBrowsers();
    const pages: Record<string, string> = { '/shop': `${page} <button>Go</button>`, '/fields': '<input name="cvc">' };
    const { at } = await webSites((path) => pages[path] ?? '');
    await manager.open(mara, { url: at('1', '/shop') });
    const { page: shop } = await manager.tabOf(mara);
    const read = () => readElement(shop, { action: 'click', target: { css: 'button' } }, 5000);
    await expect.poll(read, { timeout: 20_000 }).toMatchObject({ takesCard, frames });
  },
  40_000,
);

test('a press is known by what the page shows around it', async () => {
  const { manager } = agentBrowsers();
  const { at } = await webSites((path) => pages[Number(path.slice(1))]?.[1]);
  for (const [index, [name, , facts]] of pages.entries()) {
    await manager.open(mara, { url: at('1', `/${index}`) });
    const { page } = await manager.tabOf(mara);
    const step = { action: 'press', key: 'Enter', target: { css: '#press' } } as const;
    expect(await readElement(page, step, 5000), name).toMatchObject(facts);
  }
}, 60_000);
