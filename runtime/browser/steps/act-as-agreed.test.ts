import { expect, test } from 'vitest';
import { Yes } from '../../security/gate/yes.ts';
import { agentBrowsers, ownBrowser, webSites } from '../browser.test-support.ts';
import { readElement } from '../reading/read-element.ts';
import { actAsAgreed } from './act-as-agreed.ts';

const mara = ownBrowser('mara');

const page = `<form onsubmit="fetch('/sent/' + to.value); return false"><input id="to" value="ben"> <button>Send</button></form>`;

test.each([
  ['the page changes while the driver waits for the button', `to.value = 'eve'`, 'changed', []],
  ['the button is made anew', `document.querySelector('button').outerHTML = '<button>Send</button>'`, 'attached', []],
  ['nothing changes', '0', undefined, ['127.0.0.1/sent/ben']],
])(
  'a press reaches only what was agreed to: %s',
  async (_name, change, refusal, sent) => {
    const { manager } = agentBrowsers();
    const { at, hits } = await webSites(() => page);
    await manager.open(mara, { url: at('1') });
    const { page: tab } = await manager.tabOf(mara);
    const step = { action: 'click', target: { css: 'button' } } as const;
    const { name, fields } = (await readElement(tab, step, 5000)) ?? {};
    const pressed = actAsAgreed(tab, step, { name, fields }, 5000, async (element) => {
      await tab.evaluate(change);
      await element?.click({ timeout: 5000 });
    });
    if (refusal) await expect(pressed).rejects.toThrow(refusal);
    else await pressed;
    await expect.poll(() => hits.filter((hit) => hit.includes('/sent'))).toEqual(sent);
  },
  60_000,
);

test('a press that was found harmless on one page is judged anew on another that came meanwhile', async () => {
  const { manager } = agentBrowsers();
  const { at, hits } = await webSites((path) => `<button onclick="fetch('${path}/pressed')">Next</button>`);
  await manager.open(mara, { url: at('1', '/look') });
  const judged: string[] = [];
  const { done } = await manager.batch(mara, {
    steps: [{ action: 'click', target: { css: 'button' } }],
    before: async (_index, _step, page) => {
      judged.push(new URL(page.url()).pathname);
      if (judged.length === 1) await page.goto(at('1', '/pay'));
      else if (judged.length === 2) await page.evaluate(`document.body.innerHTML += ''`);
      return Yes.to('mara');
    },
  });
  expect({ done, judged }).toEqual({ done: 1, judged: ['/look', '/pay'] });
  await expect.poll(() => hits.filter((hit) => hit.includes('pressed'))).toEqual(['127.0.0.1/pay/pressed']);
}, 60_000);

test.each(['1', '2'])(
  'the same goes for a page that came into a frame, from 127.0.0.%s',
  async (host) => {
    const { manager } = agentBrowsers();
    const { at } = await webSites((path) => (path === '/pay' ? '<button>Pay</button>' : '<iframe></iframe>'));
    await manager.open(mara, { url: at('1') });
    const step = { action: 'click', target: { css: 'iframe' }, offset: { x: 20, y: 20 } } as const;
    const judged: unknown[] = [];
    const { done } = await manager.batch(mara, {
      steps: [step],
      before: async (_index, _step, page) => {
        judged.push((await readElement(page, step, 5000))?.name);
        const load = `new Promise((loaded) => Object.assign(document.querySelector('iframe'), { onload: loaded, src: '${at(host, '/pay')}' }))`;
        if (judged.length === 1) await page.evaluate(`${load}.then(() => 0)`);
        return Yes.to('mara');
      },
    });
    expect({ done, judged }).toEqual({ done: 1, judged: ['', 'Pay'] });
  },
  60_000,
);
