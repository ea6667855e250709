import { expect, test } from 'vitest';
import { storedBodies } from './chat-page.ts';
import { finger, keys, mouse } from './hands.ts';
import { openTeamChat } from './team-chat.ts';

const hands = [mouse, finger, keys];
const picture = {
  name: 'logo.png',
  mimeType: 'image/png',
  buffer: Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
    'base64',
  ),
};

test.each(hands)('by $by: write, mention, attach, reply, edit, delete, choose a model, stop', async (hand) => {
  const { page, chat, runtime, chatId, ann, anna, button, item, lastLine, stored } = await openTeamChat(hand.screen);
  const { press } = hand;
  const tool = (name: string) => chat.log.locator('article').last().getByRole('button', { name, exact: true });
  const useTool = async (name: string) => {
    if (hand === mouse) await chat.log.locator('article').last().hover();
    await press(tool(name));
  };

  await hand.enter(chat.field);
  await page.keyboard.type('Ask @anna');
  const option = page.getByRole('option', { name: /Anna/ });
  await (hand === keys ? option.waitFor().then(() => page.keyboard.press('Enter')) : press(option));
  await press(button('Add'));
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(item('Photos & videos'))]);
  await chooser.setFiles(picture);
  await button('Remove logo.png').waitFor();
  await press(button('Send'));
  await expect.poll(lastLine).toMatchObject({ body: 'Ask @Anna', mentions: [anna], attachments: [{ size: 70 }] });

  const replyTo = (await lastLine())?.id;
  // On a phone, the menu holds the tools of a line.
  await (hand === finger ? useTool('More').then(() => press(item('Reply'))) : useTool('Reply'));
  await page.locator('.composer textarea:focus').waitFor();
  await page.keyboard.type('Soon');
  await hand.hold(button('Send'));
  await press(item('Send silently'));
  await expect.poll(lastLine).toMatchObject({ body: 'Soon', replyTo, silent: true });

  await chat.log.locator('article:not(.sending)', { hasText: 'Soon' }).waitFor();
  await useTool('More');
  await press(item('Edit'));
  await page.locator('.message-editor textarea:focus').waitFor();
  await page.keyboard.type('er');
  await press(button('Save'));
  await expect.poll(() => storedBodies(runtime, chatId)).toEqual(['Ask @Anna', 'Sooner']);
  await useTool('More');
  await press(item('Delete'));
  await press(button('Delete'));
  await expect.poll(() => chat.settled()).toHaveLength(1);
  // The keyboard goes on from where the line stood.
  if (hand === keys) await page.locator('.message-scroller:focus-within').waitFor();

  const [model] = await runtime.call('models.list');
  await press(button('Auto'));
  await press(page.getByRole('radio').and(page.getByTitle(model!.id, { exact: true })));
  await expect.poll(async () => (await stored()).settings.modelHints).toEqual({ [ann]: model!.id });

  await runtime.call('agents.update', { id: ann, patch: { status: 'idle' } });
  await runtime.call('messages.send', { conversationId: chatId, body: '@Ann Take your time [[hang:shell]]' });
  // Playwright would press a button whose words cannot be seen.
  expect(await button('Stop Ann').evaluate((stop) => getComputedStyle(stop).color)).not.toBe('rgba(0, 0, 0, 0)');
  await press(button('Stop Ann'));
  await button('Retry').waitFor();
});

test.each(hands)('by $by: schedule and pause, members and lead, search, and the chat’s menu', async (hand) => {
  const { page, chat, runtime, chatId, bob, button, item, stored } = await openTeamChat(hand.screen);
  const { press, hold } = hand;
  const schedules = () => runtime.call('schedules.list', { conversationId: chatId });
  await runtime.call('messages.send', { conversationId: chatId, body: 'The foundry has room' });

  await hand.enter(chat.field);
  await page.keyboard.type('Stand-up');
  await press(button('Add'));
  await press(item('Schedule…'));
  await press(page.getByRole('radio', { name: 'Repeat' }));
  await press(page.getByRole('radio', { name: 'Interval' }));
  await page.getByText(/^Sends every hour, next: /).waitFor();
  await press(page.getByRole('radio', { name: 'Advanced' }));
  await hand.enter(page.getByLabel('Cron'));
  await page.keyboard.type('0 9 * * 1');
  await page.getByText(/^Sends every Monday at 09:00, next: /).waitFor();
  await press(button('Schedule'));
  await expect.poll(schedules).toMatchObject([{ active: true, spec: { cron: '0 9 * * 1' } }]);

  await press(page.locator('.chat-title'));
  await hold(button('Stand-up options'));
  await press(item('Pause'));
  await page.locator('.details-row').getByText('Paused').waitFor();
  await press(button('Stand-up options'));
  await press(item('Delete'));
  await press(button('Delete'));
  await expect.poll(schedules).toEqual([]);
  // The composer has no form for that.
  const hourly = { everyMs: 3_600_000, window: { from: '09:00', to: '17:00' } };
  const drink = await runtime.call('messages.schedule', { conversationId: chatId, body: 'Drink', spec: hourly });
  await press(button('Drink options'));
  await press(item('Edit'));
  await page.getByRole('dialog').getByRole('radio', { name: 'Silent' }).click();
  await press(button('Save'));
  await expect.poll(schedules).toMatchObject([{ payload: { silent: true }, spec: hourly }]);
  await runtime.call('schedules.delete', { id: drink.id });

  await press(button('Add member'));
  await press(page.locator('.add-member-picker').getByRole('button', { name: /Bob/ }));
  await hold(button('Bob options'));
  await press(item('Make lead'));
  await expect.poll(async () => (await stored()).members.find(({ role }) => role === 'lead')?.memberId).toBe(bob);

  await hand.enter(page.getByRole('searchbox'));
  await page.keyboard.type('foundry');
  await press(page.locator('.message-hit'));
  await page.locator('article[data-flash]').waitFor();

  await press(button('Chat menu'));
  await press(item('Rename…'));
  await page.locator('dialog input:focus').waitFor();
  await page.keyboard.type('Party');
  await press(button('Save'));
  await press(button('Chat menu'));
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(item('Change image…'))]);
  await chooser.setFiles(picture);
  await page.locator('.chat-header img').waitFor();
  const { image = '' } = (await stored()).settings;
  // The photo itself may tell where it was taken.
  expect((await runtime.call('files.get', { id: image })).name).toBe('chat.png');

  const { id: parentId } = await runtime.call('chats.create', { title: 'Spring', agentIds: [bob] });
  if (hand === finger) await press(button('Back'));
  const row = page.locator('.chat-row > button', { hasText: 'Party' });
  const choose = async (name: string) => hold(row).then(() => press(item(name)));
  await choose('Pin');
  await row.getByTitle('Pinned').waitFor();
  await choose('Mute');
  await row.getByTitle('Muted').waitFor();
  await choose('Put under…');
  await press(item('Spring · Bob'));
  await press(button('Show 1 sub-chat'));
  expect((await stored()).settings).toMatchObject({ parentId, notifications: 'off' });
  await choose('Top level');
  await button('Hide 1 sub-chat').waitFor({ state: 'detached' });
  await choose('Export');
  await page.getByText('Chat exported').waitFor();
  const spec = { at: Date.now() + 3_600_000 };
  await runtime.call('messages.schedule', { conversationId: chatId, body: 'Bring the tents', spec });
  await choose('Delete');
  await page.getByText('What is scheduled in it is not sent: “Bring the tents”.').waitFor();
  await press(button('Delete'));
  await row.waitFor({ state: 'detached' });
});
