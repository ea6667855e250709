import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { phoneScreen } from './browser.ts';
import { openFirstChat } from './chat-page.ts';

test('a photo that a lost link cuts off arrives with the next one, and one that was taken out does not', async () => {
  const { runtime, link, page, chat, chatId } = await openFirstChat({ paused: true, screen: phoneScreen });
  const photo = (name: string) => ({ name, mimeType: 'image/png', buffer: randomBytes(2.5 * 1024 * 1024) });
  const sent = photo('menu.png');
  const pieces = () => link.sent('files.uploadChunk').length;
  // The second piece arrives, and nobody says so.
  link.answer = () => {
    link.deaf ||= pieces() === 2;
  };
  await page.locator('.composer input[type=file]').setInputFiles([sent, photo('blurred.png')]);
  await expect.poll(() => link.answered.filter((method) => method === 'files.uploadChunk')).toHaveLength(2);
  await link.cut();
  link.answer = () => undefined;
  await page.locator('.file-chip', { hasText: 'menu.png' }).getByText('waiting').waitFor();
  await page.getByRole('button', { name: 'Stop uploading blurred.png' }).tap();
  link.mend();

  await page.getByText('2.5 MB').waitFor();
  await chat.field.fill('Read this');
  await page.getByRole('button', { name: 'Send', exact: true }).tap();
  await expect.poll(() => chat.settled()).toEqual(['Read this']);
  const [line] = await runtime.call('messages.list', { conversationId: chatId });
  expect(line?.attachments).toMatchObject([{ name: 'menu.png', size: sent.buffer.length }]);
  const { dataBase64 } = await runtime.call('files.read', { id: line?.attachments[0]?.fileId });
  expect(Buffer.from(dataBase64, 'base64').equals(sent.buffer)).toBe(true);
  // Only what may have been lost went up again.
  expect(pieces()).toBe(4);
});

test('an answer whose receipt was lost counts as given, and nothing says that it failed', async () => {
  const { link, page, chat } = await openFirstChat({ screen: phoneScreen });
  await chat.field.fill('[[ui:{"type":"choice","question":"Which hall?","options":["Foundry","Dock"],"todo":false}]]');
  await page.getByRole('button', { name: 'Send', exact: true }).tap();
  const dock = chat.log.getByRole('button', { name: 'Dock' });
  await dock.waitFor();
  // The page takes no press on what has only just come under the finger.
  await page.waitForTimeout(500);
  link.deaf = true;
  await dock.tap();
  await expect.poll(() => link.answered).toContain('blocks.answer');
  await link.cut();
  link.mend();
  await page.locator('.ask-receipt', { hasText: 'Dock' }).waitFor();
  expect(link.sent('blocks.answer')).toHaveLength(2);
  expect(await page.getByText("Couldn't send").count()).toBe(0);
});

test('a link that died in the pocket is replaced as the phone is taken out', async () => {
  const { link, page } = await openFirstChat({ paused: true, screen: phoneScreen });
  const asked = () => link.sent('system.info').length;
  const before = asked();
  link.deaf = true;
  await page.evaluate(() => {
    for (const hidden of [true, false]) {
      Object.defineProperty(document, 'hidden', { value: hidden, configurable: true });
      document.dispatchEvent(new Event('visibilitychange'));
    }
  });
  await expect.poll(asked).toBe(before + 1);
  // Nothing closes the old line, which stays deaf.
  await page.getByText(/not reachable · reconnecting by itself/).waitFor({ timeout: 20_000 });
  link.mend();
  await page.getByText(/not reachable/).waitFor({ state: 'detached' });
});

test('what was typed and attached outlasts a page that the phone ends in the background', async () => {
  const { runtime, link, page, chat, agentId, chatId } = await openFirstChat({ paused: true, screen: phoneScreen });
  await page.evaluate((id) => void (location.hash = `#/team/${id}`), agentId);
  await page.getByRole('button', { name: 'Edit', exact: true }).first().tap();
  await page.getByLabel('Role').fill('Travel');
  await page.evaluate((id) => void (location.hash = `#/chat/${id}`), chatId);
  link.refuse = ({ method }) => (method === 'files.uploadChunk' ? new Promise(() => {}) : undefined);
  const photo = { name: 'menu.png', mimeType: 'image/png', buffer: randomBytes(1.5 * 1024 * 1024) };
  await page.locator('.composer input[type=file]').setInputFiles(photo);
  await chat.field.fill('Read this');
  await expect.poll(() => link.sent('files.uploadChunk')).toHaveLength(1);
  link.refuse = () => undefined;
  await page.reload();

  await page.getByText('1.5 MB').waitFor();
  await page.getByRole('button', { name: 'Send', exact: true }).tap();
  await expect.poll(() => chat.settled()).toEqual(['Read this']);
  const [line] = await runtime.call('messages.list', { conversationId: chatId });
  expect(line?.attachments).toMatchObject([{ name: 'menu.png', size: photo.buffer.length }]);
  await page.reload();
  await chat.loaded();
  expect(await page.getByText('1.5 MB').count()).toBe(0);

  await page.evaluate((id) => void (location.hash = `#/team/${id}`), agentId);
  expect(await page.getByLabel('Role').inputValue()).toBe('Travel');
  await page.getByRole('button', { name: 'Save', exact: true }).tap();
  const edit = page.getByRole('button', { name: 'Edit', exact: true }).first();
  await edit.waitFor();
  expect((await runtime.call('agents.list'))[0]?.role).toBe('Travel');
  await page.reload();
  await edit.waitFor();
});
