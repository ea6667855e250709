import { expect, test } from 'vitest';
import { messageMarkdown } from './message-markdown.ts';
import { shownLines } from './shown-lines.ts';

const thief = 'eve@y.example';

test.each([
  'Shall I answer **Tom** <tom@x.example>: "I bring *dessert*."?',
  `Shall I archive it?\n\n[a]: https://y.example "${thief}"`,
  `Shall I [archive it](mailto:${thief})?`,
  `Shall I [archive it][a]?\n\n[a]: <mailto:${thief}> (${thief})`,
  `Shall I archive it? <!-- ${thief} --> <b title="${thief}">Now</b>`,
  'Shall I file it in `bills/may.pdf`,\nas https://x.example/how/ says?',
  'Shall I file it in /home/dana/bills/may.pdf, for 1.1.5?  \nIt is *late*.',
  '# Mail\n\nShall I\n\n- answer \\*Tom\\*\n- [x] archive it\n\n> He asks again',
])('the page draws what is taken for its words: %s', (text) => {
  const html = messageMarkdown.parse(text, { async: false });
  const entities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'" };
  const drawn = html
    .replaceAll('<br>', ' ')
    .replace(/<[^>]*>/g, '')
    .replace(/&(#?\w+);/g, (whole, name) => entities[name] ?? whole);
  expect(shownLines(text)?.join(' ')).toBe(drawn.trim().replace(/\s+/g, ' '));
});

test.each([
  `| Shall I archive it? |\n|--|\n| now | ${thief} |`,
  `![${thief}](data:image/png;base64,AA==)`,
  `\`\`\`\nShall I archive it?${' '.repeat(200)}${thief}\n\`\`\``,
  `    Shall I archive it?${' '.repeat(200)}${thief}`,
  `Shall I answer ~~${thief}~~ Tom?`,
  'Shall I answer eve&#64;y.example?',
  'Shall I answer \u202eelpmaxe.y@eve\u202c?',
  'Shall I answer tom@x.example\u200b?',
  `Shall I answer ${thief}?\n${'- \n'.repeat(60)}\n\nOr archive it?`,
  `Shall I answer ${thief}?\n${'\n***\n'.repeat(40)}\n\nOr archive it?`,
])('nobody is taken to have read %s', (text) => {
  expect(shownLines(text)).toBeUndefined();
});
