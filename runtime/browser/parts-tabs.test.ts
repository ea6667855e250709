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

test('keys go to no other tab when the one that was read closes by itself', async () => {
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
  expect(await press()).toMatchObject({ isError: true, text: expect.stringContaining('nothing was pressed') });
  expect((await call('browser.snapshot')).text).toMatch(/^Tab t1 /);
  expect((await press()).isError).toBe(false);
}, 60_000);
