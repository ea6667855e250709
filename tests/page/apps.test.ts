import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { FakeSignInServer } from '../../fakes/fake-sign-in-server.ts';
import { fakeImap } from '../../runtime/connectors/mail/imap/fake-imap.test-support.ts';
import { fakeApp } from '../../runtime/connectors/mcp/open-app.test-support.ts';
import { projectDir } from '../../scripts/folders.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { openAgentPages } from './agent-pages.ts';
import { finger, keys, mouse } from './hands.ts';

test.each([mouse, finger, keys])(
  'by $by, a remote app is signed in to, a program and a mailbox are added, and no key stands in a file',
  async (hand) => {
    const { runtime, page, open, button } = await openAgentPages(hand.screen);
    const { app, url } = await fakeApp();
    const signIn = new FakeSignInServer();
    onTestFinished(() => signIn.close());
    app.challenge = `Bearer resource_metadata="${await signIn.listen(url)}"`;
    app.tokens = signIn.accessTokens;
    const dialog = page.getByRole('dialog');
    const field = (name: string) => dialog.getByRole('textbox', { name, exact: true });
    const row = (name: string) => page.locator('.setting', { has: page.getByText(name, { exact: true }) });
    const file = (name: string) => readFileSync(join(runtime.data, 'connectors', name), 'utf8');
    const connect = async () => {
      await hand.press(dialog.getByRole('button', { name: 'Connect' }));
      await dialog.waitFor({ state: 'hidden' });
    };

    await open('/settings/apps');
    await page.getByText('No apps connected yet').waitFor();
    await hand.press(button('Add by address'));
    await field('Address').fill(url);
    await field('Name (optional)').fill('Tasks');
    expect(await seriousProblems(page)).toEqual([]);
    await connect();
    const opened = page.waitForEvent('popup');
    await hand.press(row('Tasks').getByRole('button', { name: 'Sign-in page' }));
    await (await opened).waitForLoadState();
    await row('Tasks')
      .getByText(/ tools?$/)
      .waitFor();

    await hand.press(button('Add by address'));
    await hand.press(dialog.getByRole('radio', { name: 'Command on this PC' }));
    await field('Command').fill(`"${process.execPath}" "${join(projectDir, 'fakes/mcp-program.mjs')}"`);
    await field('Name 1').fill('APP_PASSWORD');
    await field('Value 1').fill('quokka');
    await connect();
    await row('mcp-program')
      .getByText(/ tools$/)
      .waitFor();

    const { server } = await fakeImap();
    await hand.press(button('Add email'));
    await field('Email address').fill('anna@studio.example');
    await field('Password (Gmail, iCloud and Yahoo need an app password)').fill('wombat');
    for (const protocol of ['IMAP', 'SMTP']) {
      await field(`${protocol} server (optional)`).fill(server.host);
      await field(`${protocol} port`).fill(String(server.port));
    }
    await connect();
    await row('anna@studio.example')
      .getByText(/ tools$/)
      .waitFor();
    expect(file('mcp.json') + file('mail.json')).not.toMatch(/quokka|wombat/);
    expect(await seriousProblems(page)).toEqual([]);
    if (hand === finger) expect(await smallTouchTargets(page)).toEqual([]);

    await hand.press(page.getByRole('switch', { name: 'mcp-program on' }));
    await row('mcp-program').getByText('Off').waitFor();
    await hand.press(button('More for Tasks'));
    await hand.press(page.getByRole('menuitem', { name: 'Remove' }));
    await hand.press(dialog.getByRole('button', { name: 'Remove' }));
    await row('Tasks').waitFor({ state: 'detached' });
  },
);

test('new mail wakes nobody until the person says who looks after it', async () => {
  const { runtime, page, open, button, name, agentId } = await openAgentPages();
  const { server } = await fakeImap();
  const { id } = await runtime.call('secrets.save', { label: 'My mail', kind: 'password', value: 'wombat' });
  const entry = {
    address: 'anna@studio.example',
    password: `secret://${id}`,
    imap: server,
    smtp: server,
    agent: false,
  };
  const file = join(runtime.data, 'connectors', 'mail.json');
  writeFileSync(file, JSON.stringify({ mailboxes: { Studio: entry } }));
  await open('/settings/apps');
  await page.getByText(/^\d+ tools$/).waitFor();
  await button('More for Studio').click();
  await page.getByRole('menuitem', { name: 'Who looks after new mail' }).click();
  await page.getByRole('combobox').click();
  await page.getByRole('option', { name }).click();
  await button('Save').click();
  await page.getByText(`New mail wakes ${name}`).waitFor();
  expect(JSON.parse(readFileSync(file, 'utf8')).mailboxes.Studio).toEqual({ ...entry, agent: agentId });
});

test('a mailbox whose servers are not found gets them in its row', async () => {
  const { runtime, page, open, button } = await openAgentPages();
  const { server } = await fakeImap();
  const { id } = await runtime.call('secrets.save', { label: 'My mail', kind: 'password', value: 'wombat' });
  const entry = { address: 'anna@studio.example', password: `secret://${id}`, agent: false };
  writeFileSync(join(runtime.data, 'connectors', 'mail.json'), JSON.stringify({ mailboxes: { Studio: entry } }));
  await open('/settings/apps');
  await page.getByText('enter the IMAP and SMTP servers yourself').waitFor();
  await button('More for Studio').click();
  await page.getByRole('menuitem', { name: 'Mail servers' }).click();
  for (const kind of ['IMAP', 'SMTP']) {
    await page.getByLabel(`${kind} server (optional)`).fill(server.host);
    await page.getByLabel(`${kind} port`).fill(`${server.port}`);
  }
  await page.getByRole('dialog').getByRole('button', { name: 'Connect' }).click();
  await page.getByText(/^\d+ tools$/).waitFor();
});

test('a wrong mail password is corrected in its row, in the same secret', async () => {
  const { runtime, page, open, button } = await openAgentPages();
  const { server } = await fakeImap({ on: (line) => (/^LOGIN.*wombat/.test(line) ? '% NO Wrong' : undefined) });
  const { id } = await runtime.call('secrets.save', { label: 'My mail', kind: 'password', value: 'wombat' });
  const entry = { address: 'anna@studio.example', password: `secret://${id}`, imap: server, smtp: server };
  writeFileSync(join(runtime.data, 'connectors', 'mail.json'), JSON.stringify({ mailboxes: { Studio: entry } }));
  await open('/settings/apps');
  await button('Change password').click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('textbox', { name: 'Password' }).fill('quokka');
  await dialog.getByRole('button', { name: 'Connect' }).click();
  await page.getByText(/ tools$/).waitFor();
  const passwords = (await runtime.call('secrets.list')).filter(({ kind }) => kind === 'password');
  expect(passwords).toMatchObject([{ id, label: 'My mail' }]);
});

test('a program that came with an edited file starts once the person has read what it is', async () => {
  const { runtime, page, open, button } = await openAgentPages();
  await runtime.call('settings.update', { security: { mode: 'secure' } });
  const args = [join(projectDir, 'fakes/mcp-program.mjs')];
  const mcpServers = { Helper: { command: process.execPath, args, env: { MODE: 'quick' } } };
  writeFileSync(join(runtime.data, 'connectors', 'mcp.json'), JSON.stringify({ mcpServers }));
  await open('/settings/apps');
  await button('Allow…').click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText(`MODE=quick\n${process.execPath} ${args[0]}`).waitFor();
  await dialog.getByRole('button', { name: 'Allow', exact: true }).click();
  await page.getByText(/ tools?$/).waitFor();
});

test('an entry that cannot be read is named, with its file, until it is mended', async () => {
  const { runtime, page, open, button } = await openAgentPages();
  const write = (mcpServers: object) =>
    writeFileSync(join(runtime.data, 'connectors', 'mcp.json'), JSON.stringify({ mcpServers }));
  await open('/settings/apps');
  await page.getByText('No apps connected yet').waitFor();
  write({ Notes: { ur: 'https://notes.example/mcp' } });
  await page.getByText('mcp.json: "Notes" needs "url" or "command".').waitFor();
  await button('Open mcp.json').click();
  await page.getByRole('tab', { name: 'mcp.json' }).waitFor();
  write({});
  await button('Open mcp.json').waitFor({ state: 'detached' });
});
