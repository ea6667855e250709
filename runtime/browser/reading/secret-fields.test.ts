import { expect, onTestFinished, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import type { Services } from '../../services.ts';
import { ownBrowser, webSites } from '../browser.test-support.ts';
import { playedWindow } from '../person/played-window.test-support.ts';

const password = 'correct-horse-7';
const key = 'key-of-the-bank-4711';

/** The brightest points that a screenshot has in these elements. */
async function brightest({ browsers }: Services, call: ReturnType<typeof toolsOf>, elements: string[]) {
  const { content } = await call('browser.screenshot', {});
  const [picture] = content;
  const [agentId = ''] = browsers.agents();
  const { page } = await browsers.tabOf(ownBrowser(agentId));
  const boxes = await Promise.all(elements.map((css) => page.locator(css).boundingBox()));
  const data = picture?.type === 'image' ? picture.dataBase64 : '';
  return page.evaluate(
    async ([source, fields]) => {
      const image = new Image();
      image.src = `data:image/jpeg;base64,${source}`;
      await image.decode();
      const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d');
      canvas?.drawImage(image, 0, 0);
      return fields.map((box) => {
        const { data = [] } =
          box && canvas ? canvas.getImageData(box.x + 4, box.y + 4, box.width - 8, box.height - 8) : {};
        return Math.max(...data.filter((_, index) => index % 4 !== 3));
      });
    },
    [data, boxes] as const,
  );
}

/** It takes away what it did not write itself, and "Show" puts another field in the place of the one for passwords. */
const bank = `<style>input { font-size: 30px }</style>
  <input id="search" aria-label="Search"> <input id="key" aria-label="Reference">
  <span id="place"><input id="code" type="password"></span> <button id="show">Show</button>
  <script>
    new MutationObserver((changes) => {
      for (const { type, target, attributeName } of changes) if (type === 'attributes') target.removeAttribute(attributeName);
    }).observe(document, { subtree: true, attributes: true });
    show.onclick = () => {
      const { value } = code;
      place.innerHTML = '<input id="code">';
      code.value = value;
    };
  </script>`;

async function bankCustomer(page = bank) {
  const { at } = await webSites(() => page);
  const { services, mara, chat } = await testCompany();
  onTestFinished(() => services.browsers.close());
  services.settings.update({ security: { mode: 'trust', money: 'yes', message: 'yes', publish: 'yes' } });
  const call = toolsOf(services, mara, { conversationId: chat([mara]) });
  const act = async (step: JsonObject) => (await call('browser.act', { motion: 'instant', ...step })).text;
  const save = async (kind: string, value: string) => {
    const { id } = await services.secrets.save({ label: kind, kind, value, source: '127.0.0.1', createdBy: 'human' });
    return `secret://${id}`;
  };
  await call('browser.open', { url: at('1', '/?token=k7Qz') });
  return { services, mara, call, act, save };
}

test('a stored password goes into no field that shows it', async () => {
  const { act, save } = await bankCustomer();
  for (const [kind, value] of [
    ['password', password],
    ['card', '4242 4242 4242 4242'],
  ] as const) {
    const handle = await save(kind, value);
    for (const action of ['fill', 'type']) {
      expect(await act({ action, css: '#search', value: handle })).toContain('This field shows what is typed');
    }
  }
  expect(await act({ action: 'fill', css: '#code', value: await save('password', `${password}8`) })).toContain('done');
}, 90_000);

test('an agent reads nothing of what it filled in, whatever it or the page does to the field', async () => {
  const { services, mara, call, act, save } = await bankCustomer();
  await act({ action: 'fill', css: '#code', value: await save('password', password) });
  await act({ action: 'type', css: '#key', value: await save('api_key', key) });
  const texts = [await act({ action: 'click', css: '#show' })];
  for (const css of ['#key', '#code']) {
    texts.push(await act({ action: 'press', css, key: 'Home' }), await act({ action: 'press', css, key: 'Delete' }));
  }
  texts.push((await call('browser.snapshot', {})).text);
  for (let left = 3; left < key.length; left++) await act({ action: 'press', css: '#key', key: 'Delete' });
  const { text } = await call('browser.snapshot', {});
  expect(text).toMatch(/textbox "Reference".*: ••••/);
  for (const shown of [...texts, text]) expect(shown).not.toMatch(/orrect|ey-of|: "?11/);

  const spelled = await call('browser.eval', { expression: '[...code.value].map((letter) => letter.charCodeAt())' });
  expect(spelled.text).toContain('no script runs here');
  const pulled = () => callMethod(services, 'browser.pull', { agentId: mara, waitMs: 5000 }, callers.agent(mara));
  expect((await pulled()).frame).toBeUndefined();

  for (const light of await brightest(services, call, ['#key', '#code'])) expect(light).toBeLessThan(40);
}, 90_000);

test('a stored password that a page repeats is as black in a picture as it is hidden in a text', async () => {
  const { services, call, save } = await bankCustomer(`<style>* { font-size: 30px }</style>
    <p id="greeting">Welcome, Dana</p> <p>Your password is <b id="said">${password}</b></p> <input id="open" value="${password}">`);
  expect((await call('browser.snapshot', {})).text).toContain(password);
  await save('password', password);
  expect((await call('browser.snapshot', {})).text).not.toContain(password);
  const [greeting, said, open] = await brightest(services, call, ['#greeting', '#said', '#open']);
  expect(greeting).toBeGreaterThan(200);
  expect([said, open].map((light = 255) => light < 40)).toEqual([true, true]);
}, 90_000);

test('an agent guesses no letter of a secret or a sign-in token by what it finds with it', async () => {
  const page = `<table><tr><td>Password</td><td><input id="code" type="password"
    oninput="this.setAttribute('value', this.value)"></td></tr></table><div id="editor" contenteditable></div>`;
  const { call, act, save } = await bankCustomer(page);
  await act({ action: 'fill', css: 'input#code[type="password"]', value: await save('password', `zq${password}`) });
  await act({ action: 'fill', css: '#editor', value: await save('api_key', `zq${key}`) });
  const found = async (letters: string) => {
    const selectors = [
      `secret-field=values >> text=/${letters}/`,
      `//input[starts-with(@value,"${letters}")]`,
      `input[value^="${letters}"]`,
      `b, :is(input[ *|VALUE ^= ${letters} ])`,
      `input[v\\61 lue*=${letters}]`,
      `input[/**/value^=${letters}]`,
      `div:has-text("${letters}")`,
    ];
    const named = [{ role: 'cell', name: letters }, { text: letters }];
    const texts: string[] = [];
    for (const css of selectors) texts.push((await call('browser.extract', { css })).text);
    for (const target of named) texts.push(await act({ action: 'hover', ...target }));
    for (const wait of ['text', 'gone']) {
      const { text } = await call('browser.act', {
        action: 'hover',
        css: 'table',
        waitFor: { [wait]: letters, timeoutMs: 1000 },
      });
      texts.push(/it came|did not come/.exec(text)?.[0] ?? text);
    }
    return texts.map((text) => text.replaceAll(letters, ''));
  };
  expect(await found('zq')).toEqual(await found('zx'));
  expect(await act({ action: 'hover', role: 'cell', name: 'Password' })).toContain('done');

  const wait = async (url: string) => (await call('browser.wait', { url, timeoutMs: 100 })).text;
  expect([await wait('token='), await wait('token=k7')]).toEqual([
    expect.stringContaining('it came'),
    expect.stringContaining('did not come'),
  ]);
}, 200_000);

test('an agent reads what a field is by its type and autocomplete; its words are a hint where it says neither', async () => {
  const phrase = 'wagen tisch lampe regen sonne apfel birne kerze stuhl feder insel motor';
  const open = [
    '<label>PIN code <input autocomplete="postal-code" value="110001"></label>',
    '<label>Passport valid until <input value="04/2031"></label>',
    '<label>Expiry date <input type="date" value="2031-04-05"></label>',
    '<label>Passcode sent to <input type="email" value="ann@x.test"></label>',
    '<label>Colour <input name="mapPinColour" value="teal"></label>',
  ];
  const closed = [
    '<label>Name <input type="password" value="closed-1"></label>',
    '<label>Name <input autocomplete="one-time-code" value="closed-2"></label>',
    '<label>Recovery phrase <input value="closed-3"></label>',
    '<label>Given <input name="newSmsTan2" value="closed-4"></label>',
    `<label>Notizen <textarea>${phrase}</textarea></label>`,
    '<form><label>Card number <input value="4242424242424242"></label> <label>Valid until <input value="05/2032"></label></form>',
  ];
  // The number tells by its check digit.
  closed.push(`<form><label>Número de tarjeta <input value="5555 5555 5555 4444"></label>
    <label>Caducidad <input value="07/31"></label> <label>Código <input maxlength="4" value="9172"></label></form>`);
  const { call } = await bankCustomer([...open, ...closed].join(' '));
  const { text } = await call('browser.snapshot', {});
  for (const value of ['110001', '04/2031', '2031-04-05', 'ann@x.test', 'teal']) expect(text).toContain(value);
  expect(text).not.toMatch(/closed-|wagen|4242|05.2032|5555|07.31|9172/);
}, 60_000);

test.each(['own', 'chat'] as const)(
  '%s: the person may let an agent read what only words call secret, once, and nothing else',
  async (where) => {
    const { at } = await webSites(
      () => `<label>PIN code of the parcel <input value="parcel-4711"></label> <label>Street <input value="Elm Road"></label>
        <label>Password <input id="typed" type="password" value="closed-1"></label> <button onclick="typed.type = 'text'">Show</button>
        <label>Copy of the security code <input value="closed-1"></label>`,
    );
    const { services, mara, chat } = await testCompany();
    onTestFinished(() => services.browsers.close());
    services.settings.update({ security: { mode: 'trust' } });
    const own = toolsOf(services, mara, { conversationId: chat([mara]) });
    const call = where === 'chat' ? playedWindow(services).inChat(own) : own;
    await call('browser.open', { url: at('1') });
    const refOf = async (name: string) => {
      const { text } = await call('browser.snapshot', {});
      expect(text).not.toMatch(/parcel-4711|closed-1/);
      return new RegExp(`"${name}".*?\\[ref=(\\w+)\\]`).exec(text)?.[1];
    };
    /** With the answer to the question that comes, if one does. */
    const read = async (name: string, answer?: 'once' | 'decline') => {
      const reading = call('browser.extract', { ref: await refOf(name) });
      if (answer) {
        await expect.poll(() => services.security.requests()[0]?.summary).toContain(`"${name}" on 127.0.0.1`);
        services.security.answer(services.security.requests()[0]?.id ?? '', answer);
      }
      return (await reading).text;
    };

    expect(await read('Street')).toContain('Elm Road');
    expect(await read('PIN code of the parcel', 'decline')).not.toContain('4711');
    expect(await read('PIN code of the parcel', 'once')).toContain('parcel-4711');
    expect(await read('PIN code of the parcel', 'decline')).not.toContain('4711');
    for (const name of ['Password', 'Copy of the security code']) expect(await read(name)).toContain('••••');
    await call('browser.act', { action: 'click', ref: await refOf('Show') });
    expect(await read('Password')).toContain('••••');
  },
  90_000,
);
