import { expect, test } from 'vitest';
import { seriousProblems } from './accessibility.ts';
import { openPage, phoneScreen, screens } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime, openFirstChat } from './chat-page.ts';

const data = [
  { month: 'Jan', in: 3, out: 2 },
  { month: 'Feb', in: 7, out: 4 },
];
const displays = [
  { type: 'callout', tone: 'warning', text: 'Mind <img src="https://elsewhere.example/a" onerror="alert(1)"> this' },
  {
    type: 'steps',
    items: [
      { title: 'Ask', status: 'done' },
      { title: 'Book', status: 'active' },
    ],
  },
  { type: 'table', columns: ['Item', 'Cost'], rows: [['Venue', '900']] },
  { type: 'stats', items: [{ label: 'Guests', value: '45', delta: '+5' }] },
  { type: 'chart', kind: 'bar', data },
  { type: 'chart', kind: 'line', data: [{ day: '1 May', sold: '1,250' }] },
  {
    type: 'chart',
    kind: 'line',
    data: [
      { day: 'Mon', sold: 4 },
      { day: 'Tue', sold: 'n/a' },
      { day: 'Wed', sold: 6 },
    ],
  },
  { type: 'timeline', items: [{ date: '9 March', title: 'Deposit' }] },
  {
    type: 'compare',
    options: [
      { name: 'Foundry', pick: true, facts: { Seats: 45 }, pros: ['Sound'] },
      { name: 'Dock', cons: ['Far'] },
    ],
  },
  {
    type: 'cards',
    items: [
      { title: 'bank.example', url: 'https://elsewhere.example' },
      { title: 'Run', url: 'javascript:alert(1)' },
    ],
  },
  { type: 'media', src: 'https://elsewhere.example/a.png' },
  { type: 'file', path: '/tmp/plan.pdf' },
  { type: 'progress', label: 'Mails', value: 0.42 },
  { type: 'tabs', tabs: [{ label: 'Share', blocks: [{ type: 'chart', kind: 'donut', data }] }] },
];
const asks = [
  { type: 'choice', question: 'When?', options: ['[Early](https://elsewhere.example)', 'Late'], allowOther: true },
  { type: 'form', fields: [{ label: 'Seats', kind: 'number', required: true }] },
  { type: 'approve', title: 'Deposit', why: 'It is due', action: 'Pay', amount: '$12,000', risk: 'medium' },
  { type: 'checklist', items: ['Keys'] },
  { type: 'confirm', instructions: 'Sign it', confirmLabel: 'Signed' },
  { type: 'review', src: 'https://elsewhere.example/page' },
  { type: 'timer', label: 'Tea', duration: '90m' },
  { type: 'upload', label: 'Receipts' },
  { type: 'record', mode: 'audio', script: 'Hello' },
];
const marked = (blocks: object[]) => blocks.map((block) => `[[ui:${JSON.stringify(block)}]]`).join(' ');

test.each(screens)('every block is drawn and loads nothing: $name', async ({ screen }) => {
  const { page, chat } = await openFirstChat({ screen });
  for (const [blocks, drawn] of [
    [displays, '.message-body > .display-block'],
    [asks, '.ask-frame'],
  ] as const) {
    await chat.field.fill(marked(blocks));
    await page.getByRole('button', { name: 'Send', exact: true }).last().click();
    await expect.poll(() => page.locator(drawn).count(), { timeout: 15_000 }).toBe(blocks.length);
  }
  const heights = await page
    .locator('.ask-frame :is(.button, input.input, .tick)')
    .evaluateAll((controls) => controls.map((control) => Math.round(control.getBoundingClientRect().height)));
  expect(new Set(heights)).toEqual(new Set([screen.hasTouch ? 44 : 32]));
  expect(await page.locator('.agent .message-body img[src^=http], .ask-frame button a').count()).toBe(0);
  expect(await page.locator('.cards-block button').count()).toBe(1);
  await expect(page.getByRole('table', { name: 'Values' }).getByRole('row').allInnerTexts()).resolves.toContain(
    'Feb\t7\t4',
  );
  // A number that is missing is no 0.
  const points = await page.locator('.chart-block circle title').allTextContents();
  expect(points).toEqual(['Mon: 4', 'Wed: 6']);
  // What may be either of two numbers is read as it was written.
  for (const written of ['1,250', '$12,000']) await page.getByText(written, { exact: true }).waitFor();
  expect(await seriousProblems(page)).toEqual([]);
});

test('with the largest text, a phone shows every answer and the model whole', async () => {
  const { page, chat } = await openFirstChat({ screen: phoneScreen });
  await page.evaluate(() => localStorage.setItem('ot.textPx', '24'));
  await page.reload();
  const code = `\`\`\`js\n${'wide '.repeat(60)}\n\`\`\`\n\n|${' column |'.repeat(20)}\n|${'-|'.repeat(20)}`;
  await chat.field.fill(`${marked(asks)}\n\n${code}`);
  await page.getByRole('button', { name: 'Send', exact: true }).last().click();
  await expect.poll(() => page.locator('.ask-frame').count()).toBe(asks.length);
  const beyond = await page.locator('.ask-frame :is(.button, .input)').evaluateAll((controls) =>
    controls.flatMap((control) => {
      const edge = control.closest('.card')?.getBoundingClientRect().right ?? 0;
      return control.getBoundingClientRect().right > edge ? control.textContent || control.ariaLabel : [];
    }),
  );
  expect(beyond).toEqual([]);
  const model = page.getByTitle('Model', { exact: true });
  expect(await model.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0);
  expect(await seriousProblems(page)).toEqual([]);
});

test('high contrast keeps the colours of a legend and how far a bar is', async () => {
  const { page, chat } = await openFirstChat({ screen: { forcedColors: 'active' } });
  await chat.send(marked(displays));
  const grounds = (of: string) =>
    page.locator(of).evaluateAll((all) => all.map((element) => getComputedStyle(element).backgroundColor));
  await expect.poll(async () => new Set(await grounds('.chart-block .swatch')).size).toBe(2);
  expect(new Set(await grounds('.progress-bar, .progress-bar > div')).size).toBe(2);
});

test('answers reach the chat, and drafts and receipts outlive the page', async () => {
  const { page, chat, runtime, chatId } = await openFirstChat();
  await chat.send(marked(asks));
  const press = (name: string) => page.locator('.ask-frame').getByText(name, { exact: true }).click();
  await page.locator('.ask-frame').getByRole('button', { name: 'Early' }).press('Enter');
  await page.locator('.ask-receipt').waitFor();
  await page.getByLabel('Seats').fill('12.000');
  await page.getByLabel('Seats').press('Enter');
  await page.getByText('Write 12000 or 12').waitFor();
  await page.getByLabel('Seats').fill('1,5');
  await page.reload();
  await page.locator('.ask-receipt').waitFor();
  await page.getByLabel('Seats').press('Enter');
  for (const name of ['No', 'Keys', 'Signed', 'Looks good', 'Done']) await press(name);
  await expect
    .poll(async () =>
      (await runtime.call('messages.list', { conversationId: chatId }))
        .filter(({ authorKind }) => authorKind === 'human')
        .map(({ body }) => body)
        .slice(2),
    )
    .toEqual(['Seats: 1.5', 'No', 'Checked: Keys', 'Signed', 'Looks good', 'Done']);
});

test('what is typed or pressed while the answer streams is kept', async () => {
  const runtime = await launchSetUpRuntime({ env: { OSTREL_FAKE_PACE_MS: '150' } });
  const { chatId } = await firstChat(runtime);
  const page = await openPage(runtime, { route: `/chat/${chatId}` });
  await new ChatPage(page).send(marked([...asks.slice(1, 3), ...displays.slice(1, 8)]));
  await page.getByLabel('Seats').fill('12');
  await page.locator('.ask-frame').getByRole('button', { name: 'Yes' }).click();
  await page.locator('.ask-receipt').waitFor();
  expect(await page.getByLabel('Seats').inputValue()).toBe('12');
});
