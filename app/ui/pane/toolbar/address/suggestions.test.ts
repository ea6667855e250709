import { expect, test } from 'vitest';
import { buildSuggestions } from './suggestions.ts';

const now = 1_790_000_000_000;
const visited = (url: string, title: string, visits = 1) => ({ url, title, visits, at: now });
const history = [
  visited('https://www.greentable.example/menus', 'Menus for evenings', 5),
  visited('https://oldfoundry.example/', 'Old Foundry – a table for you'),
  visited('https://shop.example/table?size=green', 'Shop'),
  visited('about:blank', 'green'),
];
const tabs = [{ tabId: 'a', url: 'https://oldfoundry.example/', title: 'Old Foundry' }];

test.each([
  ['green', ['history greentable.example', 'search', 'history shop.example']],
  ['?green', ['search']],
  ['green table', ['search', 'history greentable.example', 'history shop.example']],
  ['foundry', ['search', 'tab oldfoundry.example']],
  ['greentable.example', ['go greentable.example', 'history greentable.example']],
  ['localhost:3000', ['go localhost']],
  ['ftp://green', []],
  ['/home/ada/payslip.pdf', []],
  ['  ', []],
])('"%s" may mean %j', (typed, wanted) => {
  const found = buildSuggestions(typed, { history, tabs, now });
  const names = found.map(({ kind, url }) =>
    kind === 'search' ? kind : `${kind} ${new URL(url).hostname.replace('www.', '')}`,
  );
  expect(names).toEqual(wanted);
});
