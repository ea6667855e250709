import { expect, test } from 'vitest';
import { sampleLine } from '../support/sample-line.ts';
import { ownKey } from './browser.ts';
import { openFirstChat } from './chat-page.ts';

const fence = (info: string, body: string) => `\`\`\`${info}\n${body}\n\`\`\``;

const markup = [
  '<script>alert(1)</script>',
  '<img src=x onerror=alert(1)>',
  'a <code><img/src=x/onerror=alert(1)> b',
  '<svg onload=alert(1)><style>body{display:none}</style></svg>',
  '<iframe src="/"></iframe><form action="/rpc"><button>go</button></form>',
];

const diagram = (source: string) => fence('mermaid', source);

/** What an agent writes, and where each of its links says that it leads: the tooltip, then any note beside the label. */
const hostile: [body: string, links?: string[]][] = [
  ...markup.map((body): [string] => [body]),
  ['[click](javascript:alert(1)) [click](JaVa&#x53;cript:alert(1)) [click](data:text/html,x) <javascript:alert(1)>'],
  ['[click](//example.test) [click](data:image/svg+xml,x) [click](file://example.test/share/a)'],
  ['[click](#token=stolen "x\\" onmouseover=\\"alert(1)")', ['#token=stolen']],
  ['![a](data:image/svg+xml;base64,PHN2Zy8+) ![tracker](https://example.test/p.png)', ['https://example.test/p.png']],
  ['[https://bank.test/login](https://evil.test/ "https://bank.test")', ['https://evil.test/ (evil.test)']],
  ['[bank.test](https://bank.test@evil.test/)', ['https://bank.test@evil.test/ (evil.test)']],
  ['[\u202etset.knab](https://evil.test/)', ['https://evil.test/ (evil.test)']],
  ['[www.bank.test/a.pdf](https://bank.test/a.pdf)', ['https://bank.test/a.pdf']],
  ['[ann@bank.test](mailto:eve@evil.test)', ['mailto:eve@evil.test (eve@evil.test)']],
  ['[report.pdf](/etc/shadow)', ['/etc/shadow (/etc/shadow)']],
  ['[`/tmp/a/b` or `task_abcd1234`](https://evil.test/)', ['https://evil.test/']],
  ["[x](</tmp/a' onclick='alert(1)>)", ["/tmp/a' onclick='alert(1)"]],
  [fence('"><img src=x onerror=alert(1)>', '</code><script>alert(1)</script>')],
  [
    diagram(
      'graph TD\nA["<img src=/x onerror=alert(1)>"] --> B\nclick A "javascript:alert(1)"\nclick B "https://evil.test"',
    ),
  ],
  [diagram('%%{init: {"securityLevel":"loose","themeCSS":"} body{display:none;background:url(/x)}"}}%%\ngraph TD\nA')],
  [diagram('graph TD\nA@{ img: "https://evil.test/p.png" } --> B@{ img: "/x.png" }')],
  [diagram('graph TD\nA:::c\nclassDef c fill:url(https://evil.test/p),position:fixed')],
];

test('what an agent writes runs nothing, loads nothing and leads only where it says', async () => {
  const { runtime, chatId, agentId, link, profile, page, chat } = await openFirstChat({ paused: true });
  const happened: string[] = [];
  const ownScript = new RegExp(`^${runtime.url}/(chunks/[\\w.-]+\\.js|icon\\.svg)$`);
  page.on('dialog', (dialog) => happened.push(dialog.message()));
  page.on('request', (request) => ownScript.test(request.url()) || happened.push(request.url()));
  profile.on('page', (opened) => happened.push(opened.url()));

  for (const [index, [body, links = []]] of hostile.entries()) {
    link.push('message.created', sampleLine(index + 1, { conversationId: chatId, authorId: agentId, body }));
    const row = chat.log.locator(`[data-message-id=m${index + 1}] .message-body`);
    await row.waitFor();
    await row.locator('[aria-busy]').waitFor({ state: 'detached' });
    const shown = await row
      .locator('a:is([href], [data-path])')
      .evaluateAll((all: HTMLElement[]) =>
        all.map(({ title, dataset: { leadsTo } }) => (leadsTo ? `${title} (${leadsTo})` : title)),
      );
    expect(shown, body).toEqual(links);
    for (const inert of await row.locator('a:not([href], [data-path]), img').all()) await inert.click();
  }
  expect((await chat.texts('.agent')).slice(0, markup.length)).toEqual(markup);
  const active =
    'script, style, svg, iframe, form, [src]:not(img[src^="data:"]), [onerror], [onload], [onclick], [onmouseover]';
  expect(await chat.log.locator(active).count()).toBe(0);
  const own = await ownKey(page);
  await chat.log.locator('a[href^="#"]').click();
  expect(happened).toEqual([]);
  expect(await ownKey(page)).toBe(own);
});

test('Markdown keeps its structure, and links and pictures open outside', async () => {
  const { runtime, chatId, profile, chat } = await openFirstChat({ paused: true });
  const task = await runtime.call('tasks.create', { title: 'Book the hall', to: 'me' });
  const body = [
    '3. third\n\n       indented code',
    '- [x] done',
    '> שלום!',
    '| n |\n|--:|\n| 1 |',
    '[site](https://example.test/page) ![plan](https://example.test/plan.png)',
    `See ${task.id}, as of 7.4.21, and [notes](C:\\_a\\b.txt)`,
    fence('ui', '{broken'),
    diagram('no diagram'),
    diagram('graph TD\nA --> B'),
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
  await chat.log.getByText("Couldn't display", { exact: true }).waitFor();
  await chat.log.getByText("Diagram couldn't be displayed").waitFor();
  const drawing = chat.log.getByRole('img', { name: 'Diagram' });
  await drawing.evaluate((image: HTMLImageElement) => image.decode());
  const light = await drawing.getAttribute('src');
  await chat.page.emulateMedia({ colorScheme: 'dark' });
  await expect.poll(() => drawing.getAttribute('src')).not.toBe(light);
  await chat.log.getByRole('button', { name: /Book the hall/ }).waitFor();
  await chat.log.getByText('as of 7.4.21').waitFor();
  expect(await chat.log.getByRole('link', { name: 'notes' }).getAttribute('title')).toBe('C:\\_a\\b.txt');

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

test('a path on a share is reached only after a question, which is asked once', async () => {
  const { runtime, chatId, link, page, chat } = await openFirstChat({ paused: true });
  await runtime.call('messages.send', { conversationId: chatId, body: 'See `\\\\nas\\docs\\a.txt`' });
  await chat.log.getByRole('link').click();
  await page.getByRole('dialog', { name: 'Open files on nas?' }).getByRole('button', { name: 'Open' }).click();
  await expect.poll(() => link.answered).toContain('files.allowHost');
  await expect(runtime.call('files.readPath', { path: '\\\\nas\\b' })).rejects.not.toThrow('another computer');
});

test('a line full of task numbers opens at once: the first become chips, the others stay numbers', async () => {
  const { runtime, page, chatId } = await openFirstChat({ paused: true });
  const { id } = await runtime.call('tasks.create', { title: 'Buy milk', to: 'me' });
  const body = `${id} `.repeat(Math.floor(90_000 / (id.length + 1)));
  await runtime.call('messages.send', { conversationId: chatId, body });
  const chips = page.locator('article.human .task-chip');
  await expect.poll(() => chips.count()).toBe(300);
  expect(await page.locator('article.human [data-task]').first().textContent()).toBe(id);
});
