import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sandboxDocument } from '../../common/blocks/sandbox-document.ts';
import { sandboxHeaders } from '../../common/content-policy.ts';
import { desktopWindow, newProfile, openPage } from './browser.ts';
import { firstChat, launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';

const library = join(import.meta.dirname, '../../dist/ui/sandbox/ot.js');

test("an agent's page reaches the app as a script does, follows its file, and is gone with it", async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  const { id: roomId } = await runtime.call('chats.create', { title: 'Room', agentIds: [], people: [] });
  const file = join(runtime.data, 'pages', 'Sales.html');
  mkdirSync(join(runtime.data, 'pages'), { recursive: true });
  writeFileSync(file, '<h1>First</h1>');
  // The desktop answers these addresses, and its window may frame them.
  const profile = await newProfile({ ...desktopWindow, bypassCSP: true });
  await profile.route('https://page.ot-sandbox.invalid/Sales', (route) => {
    const body = sandboxDocument(readFileSync(file, 'utf8'), readFileSync(library, 'utf8'));
    return route.fulfill({ body, headers: { ...sandboxHeaders, 'Content-Type': 'text/html' } });
  });
  const page = await profile.newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.goto(runtime.url);
  await page.getByRole('button', { name: 'Side pane', exact: true }).click();
  await page.getByRole('tabpanel').getByRole('button', { name: 'Sales' }).click();

  const frame = page.frameLocator('.custom-page');
  await frame.getByText('First').waitFor();
  const run = (code: string) => frame.locator('body').evaluate(code);
  const outcome = (call: string) => run(`(${call}).catch((error) => error.message)`);
  expect(await outcome('ot.rpc("tasks.list", {})')).toEqual(expect.anything());
  expect(await outcome('ot.rpc("settings.update", { security: { mode: "trust" } })')).toMatch(
    /^Refused|person|names no/i,
  );
  expect(await outcome(`ot.rpc("messages.list", { conversationId: "${chatId}" })`)).toContain('names no agent');
  await run('globalThis.heard = []');
  await run('ot.listen("message.created", ({ body }) => heard.push(body)).then(() => true)');
  await runtime.call('messages.send', { conversationId: chatId, body: 'private' });
  await runtime.call('messages.send', { conversationId: roomId, body: 'for all' });
  await expect.poll(() => run('heard')).toEqual(['for all']);
  await run('ot.state.set({ n: 1 })');

  writeFileSync(file, '<h1>Second</h1>');
  await frame.getByText('Second').waitFor();
  expect(await outcome('ot.state.get()')).toEqual({ n: 1 });
  const elsewhere = await openPage(runtime);
  await elsewhere.getByText("This page opens in the app's window on your PC.").waitFor();
  rmSync(file);
  await page.getByText('This page is gone: no file for it in the pages folder.').waitFor();
});
