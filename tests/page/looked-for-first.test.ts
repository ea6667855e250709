import { expect, test } from 'vitest';
import { talkToModel } from '../support/talk-to-model.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { desktopWindow, newProfile, openPage, phoneScreen, screens } from './browser.ts';
import { openScriptedChat, uiFences } from './scripted-chat.ts';

test.each(screens)(
  '$name: what an agent wrote meanwhile is found on the first screen, and its file in its words',
  async ({ screen }) => {
    const { runtime, model, say, runsAre } = await talkToModel();
    await runtime.call('settings.update', { onboarding: { step: 'done' } });
    model.reply(
      { tool: 'files.write', args: { path: 'Price list.md', content: 'Tea: 3 euros' } },
      'I wrote Price list.md.',
    );
    await say('Write the price list.');
    await runsAre('done');

    const page = await openPage(runtime, { profile: await newProfile(screen) });
    const news = page.getByRole('region', { name: 'New in chats' });
    await news.getByText('I wrote Price list.md.').waitFor();
    await page.getByRole('navigation', { name: 'Main' }).getByRole('img', { name: '1 in Chats' }).waitFor();
    expect(await seriousProblems(page)).toEqual([]);
    if (screen.hasTouch) expect(await smallTouchTargets(page, '.task-list')).toEqual([]);
    await news.getByRole('button').click();
    await page.getByRole('log').getByRole('link', { name: 'Price list.md' }).click();
    await page.getByText('Tea: 3 euros').waitFor();
  },
);

test('a question without a reason is asked in the strip, and own words in the message box answer it', async () => {
  const { page, runtime, chat, agentWrites } = await openScriptedChat();
  await agentWrites(
    uiFences({ type: 'choice', question: 'Which hall?', options: ['Foundry', 'Dock'], important: true }),
  );
  const strip = page.getByRole('region', { name: 'Important question' });
  await strip.waitFor();
  await chat.send('The one by the water');
  await strip.waitFor({ state: 'detached' });
  expect(await runtime.call('tasks.list', { status: ['done'] })).toMatchObject([{ title: 'Which hall?' }]);
});

test.each([desktopWindow, phoneScreen])(
  'a browser that an agent shows is offered and marked while the pane is closed',
  async (screen) => {
    const { page, runtime, profile, model, say, runsAre } = await openScriptedChat(screen);
    const open = page.getByRole('button', { name: 'Open', exact: true });
    for (const _ of [1, 2]) {
      model.reply({ tool: 'browser.show' }, 'Open the side pane.');
      await say('Show me.');
      await page.getByText("Manager's browser is in your side pane").waitFor();
      await open.click();
      await page.getByText("Manager's browser is not open.").waitFor();
      await page.getByRole('button', { name: 'Side pane', exact: true }).click();
    }
    await page.close();
    model.reply({ tool: 'browser.show' }, 'Open the side pane.');
    await say('Show me later.');
    await runsAre('done', 'done', 'done');
    const back = await openPage(runtime, { profile });
    await back.locator('.badge.dot').waitFor();
  },
);
