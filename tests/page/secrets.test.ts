import { readFileSync } from 'node:fs';
import type { BrowserContextOptions, Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { maxImportChars } from '../../common/records/secret.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { focusedName, newProfile, openPage, screens } from './browser.ts';
import { launchSetUpRuntime, openFirstChat } from './chat-page.ts';
import { button, choose, readablePage } from './models-page.ts';

const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });

async function openSecrets(screen?: BrowserContextOptions) {
  const runtime = await launchSetUpRuntime();
  const page = await openPage(runtime, { route: '/settings/secrets', profile: await newProfile(screen) });
  await page.getByText('No secrets stored').waitFor();
  const labels = async () => (await runtime.call('secrets.list')).map(({ label, field }) => field ?? label).sort();
  return { runtime, page, labels };
}

function paste(into: Locator, text: string): Promise<unknown> {
  return into.evaluate((element, pasted) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', pasted);
    return element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  }, text);
}

test.each(screens)(
  'secrets are added, edited and deleted, and no value stays in the page: $name',
  async ({ screen }) => {
    const { page, labels } = await openSecrets(screen);
    const problems = async () => [
      ...(await seriousProblems(page)),
      ...(screen.hasTouch ? await smallTouchTargets(page) : []),
    ];
    await paste(field(page, 'Name 1'), 'MAPS_KEY=first-hush-value\nSHOP_TOKEN="second-hush-value"');
    await field(page, 'Value 2').press('Enter');
    await page.getByText('2 secrets added – agents use each by its handle').waitFor();

    await button(page, 'Login, card or fields…').click();
    await field(page, 'Name').fill('Ticket shop');
    await field(page, 'Username').fill('anna@studio.example');
    await field(page, 'Password').fill('third-hush-value');
    expect(await problems()).toEqual([]);
    await button(page, 'Save').click();
    await button(page, 'Edit Ticket shop').waitFor();
    expect(await problems()).toEqual([]);

    await button(page, 'Edit Ticket shop').click();
    await button(page, 'Remove Username').click();
    await button(page, 'Save').click();
    await button(page, 'Login, card or fields…').waitFor();
    await button(page, 'Edit MAPS_KEY').click();
    await field(page, 'Name').fill('Maps');
    await field(page, 'New value (empty keeps the stored one)').fill('fourth-hush-value');
    await button(page, 'Save').click();
    await button(page, 'Edit Maps').waitFor();
    await button(page, 'Delete SHOP_TOKEN').click();
    await button(page.getByRole('dialog').or(page.getByRole('alertdialog')), 'Delete').click();
    await expect.poll(labels).toEqual(['Maps', 'password']);
    expect(await readablePage(page)).not.toContain('hush');
  },
);

test('what arrives after "None" does not go with the next deletion', async () => {
  const { page, labels } = await openSecrets();
  await button(page, 'Login, card or fields…').click();
  await field(page, 'Name').fill('Server');
  await choose(page, 'Type', 'Several fields');
  await field(page, 'Field 1 value').fill('first-hush-value');
  await page.getByText('Name each field that has a value').waitFor();
  await field(page, 'Field 1 name').fill('1 Root key!');
  await button(page, 'Save').click();
  await expect.poll(labels).toEqual(['root_key']);

  await button(page, 'None').click();
  await page.getByRole('checkbox', { name: 'Select Server' }).check();
  await field(page, 'Name 1').fill('Late');
  await field(page, 'Value 1').fill('second-hush-value');
  await button(page, 'Add').click();
  await button(page, 'Edit Late').waitFor();
  await button(page, 'Delete').click();
  await button(page.getByRole('dialog').or(page.getByRole('alertdialog')), 'Delete').click();
  await expect.poll(labels).toEqual(['Late']);
});

test('a deletion first names the secrets, and what works with them', async () => {
  const { runtime, page } = await openSecrets();
  await runtime.call('secrets.save', { id: 'key', label: 'Key', kind: 'token', value: 'first-hush-value' });
  await runtime.call('secrets.save', { label: 'Cellar door', kind: 'password', value: 'second-hush-value' });
  await button(page, 'Edit Key').waitFor();
  const entry = { url: 'http://127.0.0.1:9/', headers: { Authorization: 'Bearer secret://key' } };
  await runtime.call('apps.add', { entries: [{ name: 'Tasks', entry }] });
  await page.getByText('Used by a connected app').waitFor();
  await button(page, 'All').click();
  await button(page, 'Delete').click();
  await page.getByText(/^Cellar door and Key\. .*In use: Key \(by a connected app\)/).waitFor();
});

test.each(screens.filter(({ screen }) => screen.colorScheme === 'dark'))(
  'a secret goes with a line as a handle: $name',
  async ({ screen }) => {
    const { runtime, page, chat, chatId } = await openFirstChat({ paused: true, screen });
    await button(page, 'Add').click();
    await page.getByRole('menuitem', { name: 'Secret' }).click();
    await expect.poll(() => focusedName(page)).toBe('Value 1');
    await page.keyboard.type('first-hush-value');
    expect([
      ...(await seriousProblems(page)),
      ...(screen.hasTouch ? await smallTouchTargets(page, '.composer') : []),
    ]).toEqual([]);
    await page.keyboard.press('Enter');
    await expect.poll(() => focusedName(page)).toMatch(/^Message /);
    await chat.field.fill('/task Pay the hall');
    await button(page, 'Send').click();
    await page.getByText(/A task takes no secrets/).waitFor();
    expect(await runtime.call('tasks.list', {})).toEqual([]);
    await chat.field.fill('For the hall');
    await button(page, 'Send').click();

    const [secret] = await runtime.call('secrets.list');
    const lines = async () => JSON.stringify(await runtime.call('messages.list', { conversationId: chatId }));
    await expect.poll(lines).toContain(secret!.id);
    await chat.log.getByText('Secret').first().waitFor();
    expect((await lines()) + (await readablePage(page))).not.toContain('hush');
  },
);

test('who marks a password that is stored already is asked which one it is', async () => {
  const { runtime, page, chat, chatId } = await openFirstChat({ paused: true });
  const value = 'first-hush-value';
  await runtime.call('messages.send', { conversationId: chatId, body: `My bank: ${value}` });
  await runtime.call('secrets.save', { label: 'Films', kind: 'password', value });
  const line = chat.log.getByText(value);
  await line.evaluate((element, marked) => {
    const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) {
      const at = walker.currentNode.textContent?.indexOf(marked) ?? -1;
      if (at >= 0) getSelection()?.setBaseAndExtent(walker.currentNode, at, walker.currentNode, at + marked.length);
    }
  }, value);
  await line.click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Save as secret' }).click();
  await page.getByRole('radio', { name: 'Films' }).check();
  await page.getByRole('radio', { name: 'Another one' }).check();
  await button(page, 'Save').click();
  await page.getByText('Saved in Secrets').waitFor();
  expect((await runtime.call('secrets.list')).map(({ label }) => label).sort()).toEqual(['Films', 'My bank']);
});

test('a password export is imported, and the selected entries are exported', async () => {
  const { runtime, page, labels } = await openSecrets();
  await runtime.call('settings.update', { security: { mode: 'secure' } });
  const csv = 'name,url,username,password,note\nShop,https://shop.example/,anna,first-hush-value,\n';
  const chooser = page.waitForEvent('filechooser');
  await button(page, 'Choose file…').click();
  await (await chooser).setFiles([
    { name: 'huge.csv', mimeType: 'text/csv', buffer: Buffer.alloc(maxImportChars + 1) },
    { name: 'passwords.csv', mimeType: 'text/csv', buffer: Buffer.from(csv) },
  ]);
  await page.getByText(/^huge.csv: The file is larger than 5 MB. 1 login added \(/).waitFor();
  expect(await labels()).toEqual(['password', 'username']);

  // Nothing is selected until the person selects it.
  expect(await button(page, 'Delete').isDisabled()).toBe(true);
  await button(page, 'All').click();
  await button(page, 'Export').click();
  const said = await page.getByText(/^1 entry exported/).textContent();
  expect(readFileSync(/· (.+) – it holds/.exec(said!)![1]!, 'utf8')).toContain('first-hush-value');
  expect(await readablePage(page)).not.toContain('hush');
});
