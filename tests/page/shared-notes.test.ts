import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeFiles } from '../support/folder-files.ts';
import { seriousProblems } from './accessibility.ts';
import { openAgentPages } from './agent-pages.ts';

test('the owner is asked once which notes from private chats others may hear of', async () => {
  const { runtime, page, open, button, agentId, chatId } = await openAgentPages();
  await runtime.call('people.save', { name: 'Ann' });
  // As an older version wrote them.
  const note = (title: string, text: string) =>
    `---\ntitle: ${title}\nsource: "chat:${chatId}"\nby: ${agentId}\n---\n\n${text}\n`;
  writeFiles(join(runtime.data, 'memory/company'), {
    'paul.md': note('Loan from Paul', 'Dana owes Paul 4000 euros.'),
    'prices.md': note('Prices', 'A tour costs 50 euros.'),
    'hours.md': note('Opening hours', 'Nine to five.'),
  });
  await open('/tasks');
  await page.getByText('3 notes may hold what is yours alone').waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  await button('Choose').click();
  for (const name of [/^Prices/, /^Opening/]) await page.getByRole('checkbox', { name }).check();
  expect(await seriousProblems(page)).toEqual([]);
  await button('Share 2, keep 1 private').click();
  await page.getByText('may hold what is yours alone').waitFor({ state: 'hidden' });
  const { items } = await runtime.call('knowledge.list', {});
  expect(items.map(({ title, source }) => [title, source.ref?.split('|').at(-1)]).sort()).toEqual([
    ['Loan from Paul', 'own'],
    ['Opening hours', 'shared'],
    ['Prices', 'shared'],
  ]);
});
