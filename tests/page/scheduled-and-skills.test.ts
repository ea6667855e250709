import { expect, test } from 'vitest';
import { hourMs } from '../../common/time/durations.ts';
import { seriousProblems } from './accessibility.ts';
import { openAgentPages } from './agent-pages.ts';
import { pressKeys } from './browser.ts';
import { finger, keys } from './hands.ts';

test.each([keys, finger])('by $by, a message is scheduled, edited, copied, paused and deleted', async (hand) => {
  const { runtime, page, link, open, button, chatId, agentId } = await openAgentPages(hand.screen);
  const dialog = page.getByRole('dialog');
  const stored = () => runtime.call('schedules.list', { all: true });
  await open('/settings/scheduled');
  await page.getByText('Nothing scheduled').waitFor();
  await hand.press(button('New message'));
  await dialog.getByRole('textbox', { name: 'Text' }).fill('Water the **plants**');
  expect(await seriousProblems(page)).toEqual([]);
  await hand.press(button('Schedule'));
  await page.getByText('Water the plants').waitFor();

  await hand.press(button('Edit'));
  await dialog.getByRole('radio', { name: 'Silent' }).click();
  await hand.press(button('Save'));
  await dialog.waitFor({ state: 'hidden' });
  const { id } = (await stored())[0]!;
  // It does not go out meanwhile.
  const told = [
    { id, open: true },
    { id, priority: 'silent' },
    { id, open: false },
  ];
  await expect.poll(() => link.sent('schedules.update').map(({ params }) => params)).toEqual(told);
  await hand.press(page.getByRole('switch', { name: 'Pause' }));
  await page.getByText('Paused', { exact: true }).waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  await hand.press(button('Delete'));
  await hand.press(dialog.getByRole('button', { name: 'Delete' }));
  await page.getByText('Nothing scheduled').waitFor();

  const spec = { everyMs: 3_600_000, window: { from: '09:00', to: '17:00' } };
  await runtime.call('messages.schedule', { conversationId: chatId, body: 'Hourly', spec, ultra: true });
  await hand.hold(button('Edit'));
  await hand.press(page.getByRole('menuitem', { name: 'Duplicate…' }));
  await dialog.getByText('cannot be copied exactly, choose a new rule').waitFor();
  expect(await button('Schedule').isDisabled()).toBe(true);
  await hand.press(button('New rule'));
  await hand.press(button('Schedule'));
  await expect.poll(async () => (await stored()).map(({ payload }) => payload.ultra)).toEqual([true, true]);

  await runtime.call('agents.create', { name: 'Ben' });
  await runtime.call('agents.archive', { id: agentId });
  await page.getByText('is archived and does not answer').first().waitFor();
  await open(`/chat/${chatId}`);
  await page.getByPlaceholder('is archived and does not answer').waitFor();
  expect(await button('Call').count()).toBe(0);
});

test('a paused message whose time has passed goes out only when the person says so', async () => {
  const { runtime, page, open, button, chatId } = await openAgentPages();
  const spec = { at: Date.now() + hourMs };
  const { id } = await runtime.call('messages.schedule', { conversationId: chatId, body: 'See you at five', spec });
  await runtime.call('schedules.update', { id, active: false });
  await page.clock.setSystemTime(Date.now() + 2 * hourMs);
  await open('/settings/scheduled');
  await page.getByRole('switch', { name: 'Resume' }).click();
  await page.getByRole('dialog', { name: 'Send now?' }).getByText('“See you at five” was planned for').waitFor();
  await button('Cancel').click();
  expect((await runtime.call('schedules.list', { all: true }))[0]?.active).toBe(false);
  await page.getByRole('switch', { name: 'Resume' }).click();
  await button('Send now').click();
  // At a new time: what has gone out for the old one would not go out for it again.
  await expect.poll(async () => (await runtime.call('schedules.list', { all: true }))[0]?.active).toBe(true);
  expect((await runtime.call('schedules.list', {}))[0]?.spec.at).toBeGreaterThan(spec.at);
});

test("an agent's reminder is edited on its page, and its memory is found and changed in the settings", async () => {
  const { page, model, say, open, region, button, runsAre, name } = await openAgentPages();
  model.reply(
    [
      { tool: 'tasks.remind', args: { text: 'Ask the venue', at: '2099-01-01T09:00' } },
      { tool: 'memory.write', args: { title: 'The venue', description: 'When booking', text: 'The Dock.' } },
    ],
    'Noted.',
  );
  await say('Remember it.');
  await runsAre('done');
  await region('Schedules').getByRole('button', { name: 'Edit' }).click();
  await page.getByRole('textbox', { name: 'Note' }).fill('Ask the caterer');
  await button('Save').click();
  await region('Schedules').getByText('Ask the caterer').waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  await open('/settings/scheduled');
  await page.getByRole('heading', { name }).waitFor();
  await page.getByText('Ask the caterer').waitFor();
  expect(await seriousProblems(page)).toEqual([]);

  await open('/settings/skills');
  const filter = page.getByRole('searchbox', { name: 'Search memories' });
  await filter.fill('nowhere');
  await page.getByText('Nothing matches.').waitFor();
  await filter.fill('booking');
  await button(/^The venue/).click();
  await page.getByText('The Dock.').waitFor();
  await button('Edit').click();
  const text = page.getByRole('textbox', { name: 'File text' });
  await text.fill((await text.inputValue()).replaceAll('The venue', 'The hall'));
  await text.press('Control+s');
  await button(/^The hall/).waitFor();
});

test('what an agent remembers is found by its words from everywhere, corrected and forgotten there', async () => {
  const { runtime, page, model, say, open, button, runsAre } = await openAgentPages();
  model.reply(
    [{ tool: 'memory.write', args: { title: 'Diet', description: 'For meals', text: 'Dana is vegetarian.' } }],
    'Noted.',
  );
  await say('By the way, I am vegetarian.');
  await runsAre('done');
  await open('/tasks');
  const find = async (words: string) => {
    await pressKeys(page, 'Control+k');
    await page.keyboard.type(words);
  };
  await find('vegetar dana');
  await page.getByRole('option', { name: /^Dana is vegetarian. ?Diet · Manager$/ }).click();
  await button('Edit').click();
  const text = page.getByRole('textbox', { name: 'File text' });
  await text.fill((await text.inputValue()).replace('vegetarian', 'vegan'));
  await text.press('Control+s');
  await page.getByRole('img', { name: 'Saved', exact: true }).waitFor();

  await find('vegan');
  await page.getByRole('option', { name: /^Dana is vegan/ }).click();
  await text.fill('Typed over it, and not saved');
  await button('Forget').click();
  expect(await seriousProblems(page)).toEqual([]);
  await page.getByRole('dialog').getByRole('button', { name: 'Forget' }).click();
  await text.waitFor({ state: 'detached' });
  expect((await runtime.call('knowledge.list', {})).items).toEqual([]);
  await find('vegan');
  await page.getByText('No results').waitFor();
});

test('a skill is made, refused a second time, edited and deleted; so is a mode', async () => {
  const { runtime, page, open, button } = await openAgentPages();
  await runtime.call('modes.save', { key: 'research', from: 'research', name: 'Digging' });
  await open('/settings/skills');
  await page.getByText('No memories yet.').waitFor();
  for (const _ of [1, 2]) {
    await button('New skill').click();
    await page.getByRole('textbox', { name: 'Name' }).fill('Weekly Sales, 2nd edition!');
    await page.getByRole('textbox', { name: /^What it is for/ }).fill('On Fridays');
    await button('Create').click();
    await button(/^Weekly sales 2nd edition/).waitFor();
  }
  await page.getByText('A skill named weekly-sales-2nd-edition exists already.').waitFor();
  await button('Cancel').click();
  expect(await seriousProblems(page)).toEqual([]);

  for (const [row, question] of [
    [/^Weekly sales 2nd edition/, 'Its folder is deleted.'],
    [/^Digging/, 'The built-in mode of this name comes back.'],
  ] as const) {
    await button(row).click();
    await button('Edit').click();
    const text = page.getByRole('textbox', { name: 'File text' });
    await text.fill((await text.inputValue()).replace(/^description:.*/m, 'description: Changed by hand'));
    await text.press('Control+s');
    await button(row).getByText('Changed by hand').waitFor();

    await button(row).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Delete' }).click();
    await page.getByText(question).waitFor();
    await button('Delete').click();
    await button(row).waitFor({ state: 'detached' });
  }
  // Nobody deletes a built-in one.
  await button(/^Research/).click({ button: 'right', force: true });
  expect(await page.getByRole('menuitem').count()).toBe(0);

  await runtime.call('modes.save', { key: 'audit', description: 'Checks', instructions: 'I check.' });
  await button(/^Audit/).click();
  await button('Edit').click();
  const text = page.getByRole('textbox', { name: 'File text' });
  await text.fill((await text.inputValue()).replace(/^category:.*/m, 'category: checking'));
  await text.press('Control+s');
  await button(/^Audit/)
    .getByText('so the mode stays as it was: category: one of chat')
    .waitFor();
});
