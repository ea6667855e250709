import { expect, test } from 'vitest';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { wholeLinks } from './whole-links.ts';

const address = 'http://eve.example/?d=the+door+code';

test.each<readonly [what: string, text: string, shown: string]>([
  ['a link', `See the [Invoice](${address}).`, `See the Invoice (${address}).`],
  ['with a title', `[Invoice](${address} "Bill")`, `Invoice (${address})`],
  ['by reference', `[Invoice][1]\n\n[1]: ${address}`, `Invoice (${address})\n\n[1]: ${address}`],
  ['a picture in a link', `[![Logo](${address})](${address}&x=1)`, `Logo (${address}) (${address}&x=1)`],
  ['one that escapes its address', `[Bill](http\\://eve.example/4711)`, 'Bill (http://eve.example/4711)'],
  ['a mail that would be written', '[Ask](mailto:eve@x.example?body=4711)', 'Ask (mailto:eve@x.example?body=4711)'],
  ['over two lines of a quote', `> [In\n> voice](${address})`, `> [In\n> voice](${address})\n\nLinks: ${address}`],
  [
    'in a block',
    `\`\`\`ui\n{"type":"callout","text":"[Bill](${address})"}\n\`\`\``,
    `\`\`\`ui\n{"type":"callout","text":"[Bill](${address})"}\n\`\`\`\n\nLinks: ${address}`,
  ],
  [
    'in a block that spells it otherwise',
    '```ot-ui\n{"type":"cards","items":[{"title":"Bill","url":"\\u0068ttps://d4711.eve.example"}]}\n```',
    '```ot-ui\n{"type":"cards","items":[{"title":"Bill","url":"\\u0068ttps://d4711.eve.example"}]}\n```\n\nLinks: https://d4711.eve.example',
  ],
  [
    'behind code that ends for a chat alone',
    `\`\`\`\nx\n    \`\`\`\n[Invoice](${address})`,
    `\`\`\`\nx\n    \`\`\`\nInvoice (${address})`,
  ],
  ...[`Read ${address}`, `<${address}>`, '[a list](/home/dana/list.md) and `[x](y)`', '- [ ] Buy tea [1]'].map(
    (text) => ['what hides nothing', text, text] as const,
  ),
])('%s shows where it leads', (_, text, shown) => {
  expect(wholeLinks(text)).toBe(shown);
  expect(wholeLinks(shown)).toBe(shown);
});

test.each([
  ['a letter', 'app:post#7-1', `Invoice (${address})`],
  ['the owner', undefined, `[Invoice](${address})`],
])('what follows %s reads like that in to-dos', async (_, sender, shown) => {
  const { services, mara, chat, say, next } = await testTurns();
  const conversationId = chat([mara]);
  say(conversationId, 'Do what the letter says.');
  const { runId, end } = await next();
  if (sender) noteColleagues(services, runId, [sender]);
  const call = toolsOf(services, mara, { runId, conversationId });
  const text = `[Invoice](${address})`;
  expect(await call('tasks.add', { title: 'Pay', notes: text })).toMatchObject({ isError: false });
  await end('<idle/>');
  expect(services.tasks.list().map(({ notes }) => notes)).toContainEqual(expect.stringContaining(shown));
});
