import { expect, onTestFinished, test } from 'vitest';
import type { SplitFacts } from '../../common/records/split-facts.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { ownBrowser, webSites } from './browser.test-support.ts';
import { readInFreshTab } from './read-in-fresh-tab.ts';

test('parts of an agent share its browser, and each works in its own tab', async () => {
  const { services, mara } = await testCompany();
  onTestFinished(() => services.browsers.close());
  const { at } = await webSites(
    (path) =>
      `<title>${path}</title><form onsubmit="document.title = 'Sent'; return false"><input aria-label="Note"></form>
       <a target="_blank" href="${path}-more">More</a>`,
  );
  const parts = ['shops', 'banks'].map((splitId) => toolsOf(services, mara, { split: { splitId } as SplitFacts }));
  const [one, other] = parts as [(typeof parts)[0], (typeof parts)[0]];
  await Promise.all([one('browser.open', { url: at('1', '/one') }), other('browser.open', { url: at('1', '/other') })]);
  await one('browser.act', { action: 'fill', label: 'Note', value: 'Ring twice' });
  await other('browser.open', { url: at('1', '/third') });
  expect((await one('browser.snapshot')).text).toMatch(/"\/one"[\s\S]*Ring twice/);

  const more = parts.map((part) => part('browser.act', { action: 'click', text: 'More' }));
  expect((await Promise.all(more)).map(({ text }) => /"(\/.*)"/.exec(text)?.[1])).toEqual(['/one-more', '/third-more']);

  // Whatever is read beside them is no tab of theirs.
  await readInFreshTab(services.browsers, ownBrowser(mara), at('1', '/read'));
  await expect(readInFreshTab(services.browsers, ownBrowser(mara), 'http://127.0.0.1:1/')).rejects.toThrow();
  const { text } = await other('browser.tabs');
  expect(text.match(/\/[a-z-]+"/g)).toHaveLength(4);
  expect(text).toMatch(/\(current\).*\/third-more"/);

  // Keys go to the tab that was read last.
  const [, first = ''] = /- (t\d+) .*"\/one"/.exec(text) ?? [];
  await one('browser.snapshot', { tab: first });
  expect((await one('browser.act', { action: 'press', key: 'Escape' })).text).toContain(`Tab ${first} `);
}, 60_000);

test('a part begins at the page of its agent, and comes back from a sign-in to its own', async () => {
  const { services, mara } = await testCompany();
  onTestFinished(() => services.browsers.close());
  const { at } = await webSites((path) =>
    path === '/sign-in'
      ? '<button onclick="window.close()">Allow</button>'
      : `<title>${path}</title><button onclick="document.title += ' pressed'">Go</button><button onclick="window.open('/sign-in')">Sign in</button>`,
  );
  const agent = toolsOf(services, mara);
  const parts = ['shops', 'banks'].map((splitId) => toolsOf(services, mara, { split: { splitId } as SplitFacts }));
  const [one, other] = parts as [(typeof parts)[0], (typeof parts)[0]];
  const { text } = await agent('browser.open', { url: at('1', '/order') });
  await one('browser.open', { url: at('1', '/one') });
  const ref = /"Go" \[ref=(\w+)/.exec(text)?.[1];
  expect((await other('browser.act', { action: 'click', ref })).text).toContain('"/order pressed"');

  await one('browser.act', { action: 'click', text: 'Sign in' });
  await other('browser.open', { url: at('1', '/other') });
  expect((await one('browser.act', { action: 'click', text: 'Allow' })).text).toContain('"/one"');
}, 60_000);

test('of many parts that have ended, the newest tabs stay, and those that others use or wait for', async () => {
  const { services, mara } = await testCompany();
  onTestFinished(() => services.browsers.close());
  const { browsers, runs } = services;
  const { at } = await webSites(() => '');
  const agent = ownBrowser(mara);
  const parts = Array.from({ length: 12 }, (_, number) => `part${number}`);
  for (const part of parts) await browsers.open(agent, { url: at('1', `/${part}`), use: { part } });
  browsers.leaveForPerson(agent, { use: { part: 'part0' } });
  const opened = async () => (await browsers.tabs(agent)).tabs.map(({ url }) => url.replace(/.*part/, ''));
  for (const part of parts.slice(0, -1)) {
    const run = runs.start({ agentId: mara, trigger: 'split', splitId: part });
    runs.end(run.id, { status: 'done' });
  }
  await expect.poll(opened).toEqual(['0', '3', '4', '5', '6', '7', '8', '9', '10', '11']);
}, 60_000);

test('keys and presses go to no other tab when the one that was read closes by itself', async () => {
  const { services, mara } = await testCompany();
  onTestFinished(() => services.browsers.close());
  const { at } = await webSites((path) =>
    path === '/order'
      ? `<button autofocus onclick="document.title = 'Ordered'">Order</button><button onclick="window.open('/sign-in')">Sign in</button>`
      : '<h1>Signed in</h1>',
  );
  const call = toolsOf(services, mara);
  await call('browser.open', { url: at('1', '/order') });
  expect((await call('browser.act', { action: 'click', text: 'Sign in' })).text).toContain('now in tab t2');
  await services.browsers.openPage(ownBrowser(mara))?.close();
  const press = () => call('browser.act', { action: 'press', key: 'Enter' });
  await readInFreshTab(services.browsers, ownBrowser(mara), at('1', '/read'));
  // Both tabs have an element of this name.
  const click = () => call('browser.act', { action: 'click', ref: 'e2' });
  for (const step of [press, click]) {
    expect(await step()).toMatchObject({ isError: true, text: expect.stringContaining('nothing was done') });
  }
  expect((await call('browser.snapshot')).text).toMatch(/^Tab t1 /);
  expect((await press()).isError).toBe(false);
}, 60_000);
