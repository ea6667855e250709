import { expect, test } from 'vitest';
import { appBlockHtml, appTodoBlocks, textWithoutBlocks, uiBlocksOf } from './message-blocks.ts';
import { splitMessageParts } from './split-message-parts.ts';

const note = '{"type":"note","text":"n"}';
const fence = (info: string, body: string) => `\`\`\`${info}\n${body}\n\`\`\``;
const shown = (index: number) => ({ kind: 'ui', index, result: { ok: true } });
const failed = (error: string, more = {}) => ({ kind: 'ui', result: { ok: false, error, ...more } });
const noteOf = (bytes: number) => note.padEnd(bytes);

test.each<[string, string, object[]]>([
  ['any line ends', `a\r\n  ~~~ UI\r${note}\r\n ~~~~ \n \n`, [{ kind: 'markdown', text: 'a' }, shown(0)]],
  [
    'a fence shown inside a longer one',
    `\`\`\`\`Md x\n${fence('ui', note)}\n~~~~\n\`\`\`\`\``,
    [{ kind: 'code', lang: 'Md', text: `${fence('ui', note)}\n~~~~`, closed: true }],
  ],
  ['inline code', `\`\`\`ui ${note}\`\`\``, [{ kind: 'markdown' }]],
  ['a language line', fence('a2ui', `\n JSON\n${note}`), [shown(0)]],
  [
    'several blocks, counted with apps only',
    [fence('ui', `${note};[${note}, 7]`), fence('mmd', 'a-->b'), fence('app', '<p>'), fence('ui', note)].join('\n'),
    [
      shown(0),
      shown(1),
      { index: 2, result: { source: '7' } },
      { kind: 'mermaid', source: 'a-->b' },
      { index: 3 },
      shown(4),
    ],
  ],
  ['an empty list', fence('ui', '[]'), [failed('empty block')]],
  ['an empty fence', fence('ui', ''), [failed('invalid JSON: empty block')]],
  [
    'a block cut off',
    '```ui\n{“type”: “Choice”, "quest',
    [failed('block cut off (fence not closed)', { type: 'choice', ask: true })],
  ],
  ['a whole block without its closing line', `\`\`\`ui\n${note}`, [shown(0)]],
  ['the largest block', fence('ui', noteOf(65_536)), [shown(0)]],
  ['a byte more', fence('ui', noteOf(65_537)), [failed('block larger than 64 KB')]],
  ['bytes, not characters', fence('ui', `"${'€'.repeat(30_000)}"`), [failed('block larger than 64 KB')]],
  ['an app too large', fence('app', '😀'.repeat(65_537)), [{ html: '', error: 'app too large' }]],
  ['an open app', '```app\n<p>', [{ index: 0, html: '<p>', closed: false, error: 'app fence not closed' }]],
  [
    'app attributes',
    fence('ot-app TITLE=\' My app \' todo expand=Off permission="Camera, usb clipboard-write"', ''),
    [{ attrs: { title: 'My app', todo: true, expand: false, permissions: ['camera', 'clipboard-write'] } }],
  ],
])('%s', (_, text, parts) => {
  expect(splitMessageParts(text)).toMatchObject(parts);
});

test('while a message streams, open fences wait and no block ever fails or changes its number', () => {
  const text = `Hi\n${fence('ui', `${note}\n${note}`)}\n${fence('app', '<p>')}\n${fence('ui', note)}`;
  const numbered = (parts: object[]) => parts.filter((part) => 'index' in part && part.index !== -1);
  const whole = numbered(splitMessageParts(text));
  for (let length = 0; length <= text.length; length++) {
    const soFar = numbered(splitMessageParts(text.slice(0, length), { streaming: true }));
    expect(soFar).toEqual(whole.slice(0, soFar.length));
  }
  expect(splitMessageParts("```ui\n{widget = 'Chart', da", { streaming: true })).toEqual([
    { kind: 'ui-pending', hint: 'chart' },
  ]);
});

test('the runtime reads only what can be used', () => {
  const text = [
    ' Look ',
    fence('ui', `{} ${note}`),
    fence('app todo', '<a>'),
    fence('app', '<b>'),
    '~~~js\nx\n~~~',
    '```app todo\n<c>',
  ].join('\n');
  expect(uiBlocksOf(text)).toMatchObject([{ index: 1, block: { type: 'callout', tone: 'info', text: 'n' } }]);
  expect(appTodoBlocks(text)).toMatchObject([{ index: 2 }]);
  expect([1, 3, 4].map((index) => appBlockHtml(text, index))).toEqual([undefined, '<b>', undefined]);
  expect(textWithoutBlocks(text)).toBe(`Look\n\n${fence('js', 'x')}`);
});
