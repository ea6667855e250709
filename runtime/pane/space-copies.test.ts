import { expect, test } from 'vitest';
import { mergeSideTabs } from './merge-side-tabs.ts';
import { dropClosedTabs, sharedSpace, vanishedRemoteTabs } from './space-copies.ts';

const news = { id: 'web-a', url: 'https://example.com/news?page=2' };
const plan = { id: 'file:/plan.md', panel: 'file', path: '/plan.md' };
const blank = { id: 'new:1', panel: 'new' };

test('two PCs keep a space alike, and neither loses what the other cannot see', () => {
  const home = { shown: plan.id, tabs: [blank, news, plan] };
  const copy = sharedSpace(home, 'home');
  expect(copy).toEqual({
    shown: 'file@home:/plan.md',
    tabs: [
      { id: 'remote:home:web-a', panel: 'remote', device: 'home', tab: 'web-a', url: news.url },
      { id: 'file@home:/plan.md', panel: 'file', path: '/plan.md', device: 'home' },
    ],
  });
  const back = (tabs: object[], closed: string[] = []) =>
    mergeSideTabs(home.tabs, { tabs, shown: copy.shown }, 'home', new Set(closed), { revive: false });
  expect(back(copy.tabs.toReversed())).toEqual({ shown: plan.id, tabs: [plan, news, blank] });
  expect(back([])).toEqual({ tabs: [blank, news] });
  const gone = { ...copy.tabs[0], id: 'remote:home:web-x', tab: 'web-x' };
  expect(back([gone]).tabs).toEqual([blank, news]);

  const laptop = mergeSideTabs([], { ...copy }, 'laptop', new Set(), { revive: false });
  expect(laptop).toEqual(copy);
  const closed = vanishedRemoteTabs(laptop, { tabs: laptop.tabs.slice(1) }, 'laptop');
  expect(closed).toEqual(['remote:home:web-a']);
  expect(dropClosedTabs(laptop, new Set(closed))).toEqual({ shown: copy.shown, tabs: [copy.tabs[1]] });
});
