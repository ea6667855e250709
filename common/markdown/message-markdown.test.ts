import { expect, test } from 'vitest';
import { messageMarkdown } from './message-markdown.ts';

const link = (address: string) => `<a href="${address}">${address}</a>`;

test.each([
  ['**注意：**请看', '<strong>注意：</strong>请看'],
  ['**注意:**请看**这里**', '<strong>注意:</strong>请看<strong>这里</strong>'],
  ['请看**“设置”**，再点**（新建）**按钮', '请看<strong>“设置”</strong>，再点<strong>（新建）</strong>按钮'],
  ['**重要！**API 已更新', '<strong>重要！</strong>API 已更新'],
  ['*他说：**你好**，再见*', '<em>他说：<strong>你好</strong>，再见</em>'],
  ['这是：**重要**的', '这是：<strong>重要</strong>的'],
  ['**“서울”**은 **注：**、', '<strong>“서울”</strong>은 <strong>注：</strong>、'],
  ['**「東京」**へ行く', '<strong>「東京」</strong>へ行く'],
  ['a * b ** c, 2*3*4 **Note:**text', 'a * b ** c, 2<em>3</em>4 **Note:**text'],
  ['请看https://a.example/x，然后回复', `请看${link('https://a.example/x')}，然后回复`],
  ['（https://a.example/b?c=d）。', `（${link('https://a.example/b?c=d')}）。`],
  ['الرابط https://a.example/x، شكرًا', `الرابط ${link('https://a.example/x')}، شكرًا`],
  ['„https://a.example“', `„${link('https://a.example')}“`],
  [
    'https://zh.a.example/wiki/中国 https://müller.example.',
    `${link('https://zh.a.example/wiki/中国')} ${link('https://müller.example')}.`,
  ],
  [
    'ann@a.example， www.a.example。',
    '<a href="mailto:ann@a.example">ann@a.example</a>， <a href="http://www.a.example">www.a.example</a>。',
  ],
])('%s', (text, html) => {
  expect(messageMarkdown.parseInline(text)).toBe(html);
});

/** Whoever may write one line could otherwise keep everybody from opening its chat. */
test.each(['_', '*', '_a__', '<', '[', 'a@', 'a  \n'])(
  'a line of nothing but %j is shown at once, and whole',
  (piece) => {
    const line = piece.repeat(400_000 / piece.length);
    expect(messageMarkdown.parseInline(`${line}x`)).toBe(`${line.replaceAll('<', '&lt;')}x`);
  },
);

test('a task is known behind a sign, also right after a word that ends like it', () => {
  expect(['vv1.1.5', '(1.1.5'].map((text) => messageMarkdown.parseInline(text))).toEqual([
    'vv1.1.5',
    '(<span data-task="1.1.5">1.1.5</span>',
  ]);
});
