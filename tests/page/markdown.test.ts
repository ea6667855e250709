import { expect, test } from 'vitest';
import { openFirstChat } from './chat-page.ts';

const fence = (info: string, body: string) => `\`\`\`${info}\n${body}\n\`\`\``;

const markup = [
  '<script>alert(1)</script>',
  '<img src=x onerror=alert(1)>',
  'a <code><img/src=x/onerror=alert(1)> b',
  '<svg onload=alert(1)><style>body{display:none}</style></svg>',
  '<iframe src="/"></iframe><form action="/rpc"><button>go</button></form>',
];

const hostileMarkdown = [
  '[click](javascript:alert(1)) [click](JaVa&#x53;cript:alert(1)) [click](data:text/html,x) <javascript:alert(1)>',
  '[click](/files/abc) [click](//example.test) [click](data:image/svg+xml,x)',
  '[click](#token=stolen "x\\" onmouseover=\\"alert(1)")',
  '![a](data:image/svg+xml;base64,PHN2Zy8+) ![<img src=x>](/picture.png) ![tracker](https://example.test/pixel.png)',
  fence('app', '<script>alert(1)</script>'),
  fence('"><img src=x onerror=alert(1)>', '</code><script>alert(1)</script>'),
];

test('hostile text runs nothing, loads nothing and leads nowhere', async () => {
  const { runtime, chatId, profile, page, chat } = await openFirstChat({ paused: true });
  const happened: string[] = [];
  page.on('dialog', (dialog) => happened.push(dialog.message()));
  page.on('request', (request) => /\/icon(s\/|\.svg)/.test(request.url()) || happened.push(request.url()));
  profile.on('page', (opened) => happened.push(opened.url()));

  const bodies = [...markup, ...hostileMarkdown];
  for (const body of bodies) await runtime.call('messages.send', { conversationId: chatId, body });
  await expect.poll(() => chat.settled()).toHaveLength(bodies.length);
  expect((await chat.settled()).slice(0, markup.length)).toEqual(markup);

  const active =
    'script, style, svg, iframe, form, [src], [onerror], [onload], [onmouseover], [href]:not([href^="#"], [href^="https:"])';
  expect(await chat.log.locator(active).count()).toBe(0);
  for (const link of await chat.log.locator('a:not([href^="https:"])').all()) await link.click();
  expect(happened).toEqual([]);
  expect(await page.evaluate(() => localStorage.getItem('ot.token'))).toBe(runtime.token);
});

test('Markdown keeps its structure, and links and pictures open outside', async () => {
  const { runtime, chatId, profile, chat } = await openFirstChat({ paused: true });
  const body = [
    '3. third\n\n       indented code',
    '- [x] done',
    '> שלום!',
    '| n |\n|--:|\n| 1 |',
    '[site](https://example.test/page) ![plan](https://example.test/plan.png)',
    fence('ui', '{"type":"callout","text":"Mind the gap"}'),
    fence('ui', '{broken'),
    fence('mermaid', 'graph TD'),
  ].join('\n\n');
  await runtime.call('messages.send', { conversationId: chatId, body });

  for (const selector of [
    'ol[start="3"] .code-view button',
    'input:checked:disabled',
    'td[align=right]',
    'blockquote:dir(rtl)',
  ]) {
    await chat.log.locator(selector).waitFor();
  }
  const labels = await chat.log.locator('summary').allTextContents();
  expect(labels).toEqual([
    expect.stringContaining('Mind the gap'),
    "Couldn't display",
    expect.stringContaining('Diagram'),
  ]);

  await profile.route('https://example.test/*', (route) => route.fulfill({ contentType: 'text/plain', body: '' }));
  for (const [control, address] of [
    [chat.log.getByRole('link', { name: 'site' }), 'https://example.test/page'],
    [chat.log.getByRole('link', { name: 'plan' }), 'https://example.test/plan.png'],
  ] as const) {
    const [outside] = await Promise.all([profile.waitForEvent('page'), control.click()]);
    await outside.waitForURL(address);
    expect(await outside.evaluate(() => window.opener)).toBeNull();
  }
});
