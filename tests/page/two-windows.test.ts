import { expect, test } from 'vitest';
import { plansLabel } from '../../common/devices/crossings.ts';
import { storedBodies } from './chat-page.ts';
import { openTeam } from './team-page.ts';

test('what is changed elsewhere while a form is open stays, and so does what the person types', async () => {
  const { runtime, page, max, scout, vera, tom, item, field, goTo } = await openTeam();
  const goToRoute = (route: string) => page.evaluate((hash) => void (location.hash = hash), `#${route}`);
  await goTo(`/person/${max}`);
  await page.locator('.title-menu button').click();
  await item('Edit').click();
  await field('Title').fill('Artist');
  await page.getByRole('checkbox', { name: plansLabel }).click();
  await page.getByRole('combobox', { name: 'Reports to' }).press('V');
  await runtime.call('agents.archive', { id: scout });
  await page.getByRole('option', { name: /^Scout/ }).waitFor({ state: 'detached' });
  await page.keyboard.press('Enter');
  const withdrawn = { spaces: [], startChats: false, assignAgents: false };
  await runtime.call('people.save', { id: max, name: 'Maximilian', scopes: withdrawn });
  await page.getByRole('dialog', { name: 'Edit Maximilian' }).waitFor();
  await field('Title').press('Enter');
  const person = async () => (await runtime.call('people.list')).find(({ id }) => id === max);
  await expect
    .poll(person)
    .toMatchObject({ title: 'Artist', name: 'Maximilian', managerId: vera, scopes: { ...withdrawn, plans: true } });

  await goToRoute('/settings/general');
  await field('Your name').pressSequentially('Dana Sch');
  await runtime.call('settings.update', { profile: { name: 'Dana', company: 'Bakery' } });
  await expect.poll(() => field('Company').inputValue()).toBe('Bakery');
  await field('Your name').pressSequentially('mitt');
  await field('Your name').press('Enter');
  await expect.poll(async () => (await runtime.call('settings.get')).profile.name).toBe('Dana Schmitt');

  const { id: taskId } = await runtime.call('tasks.create', { title: 'Write the news', to: tom });
  await goToRoute(`/tasks/${taskId}`);
  await page.locator('.chat-title').press('Enter');
  await page.getByRole('button', { name: 'Give to…' }).press('Enter');
  await page.getByRole('menuitem', { name: /^Vera/ }).focus();
  await runtime.call('agents.create', { name: 'Ada', role: 'Writer', instructions: 'Write well.' });
  await page.getByRole('menuitem', { name: /^Ada/ }).waitFor();
  await page.keyboard.press('Enter');
  await expect.poll(async () => (await runtime.call('tasks.get', { id: taskId })).assigneeId).toBe(vera);

  await runtime.call('agents.update', { id: vera, patch: { status: 'paused' } });
  const { id: chatId } = await runtime.call('chats.direct', { memberId: vera });
  const { id } = await runtime.call('messages.send', { conversationId: chatId, body: 'At six' });
  await goToRoute(`/chat/${chatId}`);
  await page.getByRole('log').getByText('At six').click({ button: 'right' });
  await page.locator('.menu-item', { hasText: 'Edit' }).click();
  await runtime.call('messages.edit', { id, body: 'At seven' });
  const editor = field('Edit message');
  await expect.poll(() => editor.inputValue()).toBe('At seven');
  await editor.pressSequentially('teen');
  await runtime.call('messages.edit', { id, body: 'At eight' });
  await page.getByText('Saving replaces that change.').waitFor();
  await editor.press('Control+Enter');
  await editor.waitFor({ state: 'detached' });
  expect(await storedBodies(runtime, chatId)).toEqual(['At seventeen']);
});
