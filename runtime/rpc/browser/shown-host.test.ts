import { expect, test } from 'vitest';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { ownBrowser, webSites } from '../../browser/browser.test-support.ts';

const mouse = { kind: 'mouse', button: 'left', width: 1280, height: 860, x: 200 } as const;

/** One way out under the other, each 40 pixels high. */
const ways = ['link', 'form', 'redirect', 'tab', 'window', 'later', 'download', 'frame', 'top'] as const;

function shop(bank: string): string {
  const at = (way: (typeof ways)[number]) =>
    `style="position:absolute;left:0;width:400px;height:40px;top:${50 * ways.indexOf(way)}px"`;
  return `<title>Shop</title><a ${at('link')} href="${bank}/link">Link</a>
    <form action="${bank}/form" method="post"><button ${at('form')}>Form</button></form>
    <a ${at('redirect')} href="/hop">Redirect</a><a ${at('tab')} href="${bank}/tab" target="_blank">Tab</a>
    <button ${at('window')} onclick="window.open('${bank}/window')">Window</button>
    <button ${at('later')} onclick="setTimeout(() => { location = '${bank}/later' }, 100)">Later</button>
    <a ${at('download')} href="${bank}/download" download>Download</a>
    <button ${at('frame')} onclick="document.body.append(Object.assign(document.createElement('iframe'), { src: '${bank}/frame' }))">Frame</button>
    <button ${at('top')} onclick="document.title = 'Used'">Buy</button>`;
}

test('a colleague who is shown the shop reaches the bank by no way, and sees nothing of it', async () => {
  const { services, ann, mara } = await testCompany();
  services.people.isLive = () => true;
  const { at, hits } = await webSites((path, { host }) => {
    if (path === '/hop') return { to: at('2', '/redirect') };
    return host === '127.0.0.2' ? '<title>Bank</title>1,000,000' : shop(at('2').slice(0, -1));
  });
  const call = <Name extends string>(method: Name, params = {}) =>
    callMethod(services, method, { agentId: mara, ...params }, callers.colleague(ann));
  const open = (url: string) => services.browsers.open(ownBrowser(mara), { url });
  await open(at('2'));
  await open(at('1'));
  const entry = { id: `agent:${mara}`, panel: 'agent', agentId: mara };
  await callMethod(services, 'pane.share', { entry, people: [ann] });
  const seen = async () => {
    // Each viewer gets a picture a second.
    services.clock.advance(1000);
    const { state, frame } = await call('browser.pull', { waitMs: 1000 });
    return { titles: state.tabs.map(({ title }) => title), site: frame?.site, error: state.error };
  };
  await expect.poll(seen, { timeout: 20_000 }).toEqual({ titles: ['Shop'], site: '127.0.0.1' });
  hits.length = 0;

  const view = () => services.browsers.viewOf(mara);
  const press = async (way: (typeof ways)[number]) => {
    const y = 50 * ways.indexOf(way) + 20;
    for (const type of ['down', 'up']) await call('browser.input', { tab: 't1', input: { ...mouse, type, y } });
  };
  for (const url of [at('2', '/typed'), at('2').replace('http://', '')]) {
    await expect(call('browser.navigate', { url })).rejects.toThrow('Only 127.0.0.1 is shared with you');
  }
  await call('browser.navigate', { action: 'back' }).catch(() => {});
  for (const way of ways) {
    await press(way);
    const told = () => view()?.questions.forPerson ?? '';
    if (way !== 'top') await expect.poll(told, { message: way }).toContain('127.0.0.2 stays closed');
    if (way !== 'top') view()!.questions.forPerson = undefined;
  }
  const page = view()?.tabs[0]?.page;
  expect(await page?.title()).toBe('Used');
  expect(hits.filter((hit) => hit.startsWith('127.0.0.2'))).toEqual([]);

  await call('browser.takeover', { on: false });
  const { takeovers } = services.browsers;
  expect(takeovers.handsBefore(mara, page!)).toBe('Ann');
  await open(at('2'));
  expect(takeovers.handsBefore(mara, page!)).toBeUndefined();
  const elsewhere = { titles: [], site: undefined, error: "Another site is open here now. It isn't shared with you." };
  await expect.poll(seen, { timeout: 20_000 }).toEqual(elsewhere);
  for (const [method, params] of Object.entries({
    'browser.navigate': { action: 'reload' },
    'browser.takeover': { on: true },
    'browser.input': { tab: 't1', input: { kind: 'text', text: '1' } },
  })) {
    await expect(call(method, params)).rejects.toThrow('Only 127.0.0.1 is shared with you');
  }
  await open(at('1'));
  await expect.poll(seen, { timeout: 20_000 }).toEqual({ titles: ['Shop'], site: '127.0.0.1' });
}, 120_000);
