import { expect, test } from 'vitest';
import { openFirstChat } from './chat-page.ts';

test('a change that overtakes a slow load is not undone by it, and a failed load is tried again', async () => {
  const { runtime, agentId, link, page } = await openFirstChat({ paused: true });
  let letThrough = () => {};
  link.refuse = ({ method }) =>
    method === 'ui.state' ? new Promise((resolve) => (letThrough = () => resolve(undefined))) : undefined;
  await page.reload();
  await expect.poll(() => link.sent('ui.state')).toHaveLength(2);
  await expect.poll(() => link.answered.filter((method) => method === 'chats.list')).toHaveLength(2);
  await runtime.call('chats.create', { title: 'Made meanwhile', agentIds: [agentId] });
  const row = page.locator('.chat-row', { hasText: 'Made meanwhile' });
  await row.waitFor();
  letThrough();
  await page.getByRole('textbox').waitFor();
  await expect.poll(() => link.sent('system.info')).toHaveLength(4);
  expect(await row.count()).toBe(1);

  link.refuse = ({ method }) => (method === 'agents.list' ? { code: 'internal', message: 'Out of order.' } : undefined);
  await page.reload();
  await page.getByText('Out of order.').waitFor();
  link.refuse = () => undefined;
  await page.getByText('Out of order.').waitFor({ state: 'detached' });
  await row.waitFor();
});

test('a notice of another chat shows as a toast that opens it; a chat that is gone says so', async () => {
  const { runtime, chatId, agentId, link, page } = await openFirstChat({ paused: true });
  link.push('notify', { toast: true, kind: 'todo', title: 'Dentist', body: '', taskId: '1.1.99', toldIn: chatId });
  const { id } = await runtime.call('chats.create', { title: 'Launch', agentIds: [agentId] });
  for (const body of ['First', 'Second']) {
    link.push('notify', { toast: true, kind: 'blocker', title: 'Needs you', body, conversationId: id, tag: 'one' });
  }
  const toasts = page.locator('[data-notice]');
  await expect.poll(() => toasts.allTextContents()).toEqual(['Needs you · SecondOpen']);
  await toasts.getByRole('button', { name: 'Open' }).click();
  await page.getByRole('heading', { name: /Launch/, level: 1 }).waitFor();
  expect(await toasts.count()).toBe(0);

  await page.goto(`${runtime.url}/#/chat/no such chat`);
  await page.getByText('This chat is no longer available.').waitFor();
});

test('a hidden sidebar is saved with the settings', async () => {
  const { runtime, page } = await openFirstChat({ paused: true });
  await page.getByRole('button', { name: 'Hide sidebar' }).click();
  await page.getByRole('complementary').waitFor({ state: 'detached' });
  await expect.poll(() => runtime.call('settings.get')).toMatchObject({ preferences: { sidebarOpen: false } });
});
