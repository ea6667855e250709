import { createServer } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { launchChromium } from '../support/launch-chromium.ts';
import { desktopWindow } from './browser.ts';
import { openChatWithFiles } from './pane-contents.ts';

const times = (count: number, text: (at: number) => string) =>
  Array.from({ length: count }, (_, at) => text(at)).join('');

test('no file runs a script or opens a connection', async () => {
  let connections = 0;
  const server = createServer((socket) => socket.destroy(void connections++)).listen(0, '127.0.0.1');
  await new Promise((listening) => server.once('listening', listening));
  // The frame's policy reports what it refuses, which the usual profile takes for a fault.
  const browser = await launchChromium();
  onTestFinished(async () => void (await Promise.all([browser.close(), server.close()])));
  const away = `http://127.0.0.1:${Reflect.get(Object(server.address()), 'port')}/`;
  const markup = `<script>console.log('RAN');fetch('${away}')</script><img src="${away}" onerror="console.log('RAN')"/>
    <style>@import url(${away}); * { background: url(${away}) }</style><iframe src="${away}"></iframe>
    <link rel="preconnect" href="${away}"/><meta http-equiv="refresh" content="0;${away}"/><image href="${away}"/>
    <form action="${away}"><button>Send</button></form><a href="${away}" ping="${away}">Leave</a>`;
  const { page, pane, open, says } = await openChatWithFiles(
    {
      'a.html': markup,
      'a.md': `![Picture](${away}) [Run](javascript:console.log('RAN'))\n\n${markup}`,
      'a.svg': `<svg xmlns="http://www.w3.org/2000/svg" width="50" height="50">${markup}</svg>`,
      'a.csv': markup,
    },
    await browser.newContext({ ...desktopWindow, serviceWorkers: 'block' }),
  );
  const logged: string[] = [];
  page.on('console', (line) => logged.push(line.text()));
  await open('a.html');
  for (const words of ['Send', 'Leave']) await pane.frameLocator('iframe').getByText(words).click();
  await open('a.md');
  await pane.getByText('Run', { exact: true }).click();
  await open('a.svg');
  await expect.poll(() => pane.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(50);
  await open('a.csv');
  await says('<script>');
  expect([connections, logged.includes('RAN')]).toEqual([0, false]);
});

test('a file that is made to hold up the page shows in a plainer form, or a part at a time', async () => {
  const plain = 'This file is too complex to format here';
  const cases = [
    ['slow.md', '*a '.repeat(300_000), plain],
    ['deep.md', '> '.repeat(50_000), plain],
    ['chips.md', times(5000, (at) => `1.2.${at}\n\n`), plain],
    ['deep.html', '<div>'.repeat(400_000), plain],
    ['reopened.html', `<p>${times(5000, (at) => `<b id=${at}>`)}${'<p>x'.repeat(5000)}`, plain],
    ['crowded.html', `<p title=">"${times(200_000, (at) => ` a${at}`)}>`, plain],
    [
      'wide.csv',
      `${'1,'.repeat(69)}1\n`.repeat(5001),
      'Showing the first 2,000 of 5,000 rows and the first 60 of 70 columns',
    ],
    ['open.csv', `a,b\n"${'x\n'.repeat(1_000_000)}`, /…$/],
    ['lines.txt', '\n'.repeat(2_000_000), '2,000,000 lines'],
    ['line.txt', 'x'.repeat(2_000_000), 'a line of 2,000,000 characters'],
    ['word.md', 'x'.repeat(2_000_000), plain],
    [
      'repeats.svg',
      `<svg xmlns="http://www.w3.org/2000/svg" width="50" height="50"><defs><rect id="a0" width="9" height="9"/>${times(9, (at) => `<g id="a${at + 1}">${`<use href="#a${at}"/>`.repeat(10)}</g>`)}</defs><use href="#a9"/></svg>`,
      'too complex to show here',
    ],
  ] as const;
  const { pane, open, says, button } = await openChatWithFiles(
    Object.fromEntries(cases.map(([name, text]) => [name, text])),
  );
  for (const [name, , shown] of cases) {
    await open(name);
    await says(shown);
    await button(`Close ${name}`).click();
  }
  await open('wide.csv');
  await says('Showing');
  const drawn = await pane.locator('tr').count();
  expect(drawn).toBeLessThan(200);
  await pane.locator('td').last().scrollIntoViewIfNeeded();
  await expect.poll(() => pane.locator('tr').count()).toBeGreaterThan(drawn);
}, 180_000);
