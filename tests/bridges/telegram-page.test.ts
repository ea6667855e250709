import { expect, onTestFinished, test } from 'vitest';
import { FakeTelegram } from '../../fakes/fake-telegram.ts';
import { seriousProblems, smallTouchTargets } from '../page/accessibility.ts';
import { newProfile, openPage, screens } from '../page/browser.ts';
import { firstChat, launchSetUpRuntime } from '../page/chat-page.ts';

const dana = { id: 7001, first_name: 'Dana' };
const group = { id: -42, type: 'group' };

test.each(screens)('a chat is connected, linked and disconnected in its details ($name)', async ({ screen }) => {
  const telegram = new FakeTelegram();
  onTestFinished(() => telegram.close());
  const runtime = await launchSetUpRuntime({ env: { TAMSEL_TELEGRAM_API: await telegram.listen() } });
  const { chatId } = await firstChat(runtime);
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile: await newProfile(screen) });
  const button = (label: string) => page.getByRole('button', { name: label, exact: true });
  const confirm = (title: string, label: string) =>
    page.getByRole('dialog', { name: title }).getByRole('button', { name: label }).click();
  const check = async () => {
    expect(await seriousProblems(page)).toEqual([]);
    if (screen.isMobile) expect(await smallTouchTargets(page, '[aria-label=Telegram]')).toEqual([]);
  };

  await page.locator('.chat-title').click();
  const section = page.getByRole('region', { name: 'Telegram' });
  await button('Connect Telegram').click();
  await section.getByLabel('Bot token').fill('123:short');
  await section.getByLabel('Chat id').fill(String(group.id));
  await button('Connect').click();
  await section.getByText('Paste the full bot token from @BotFather.').waitFor();
  await section.scrollIntoViewIfNeeded();
  await check();
  await section.getByLabel('Bot token').fill(telegram.token);
  await button('Connect').click();
  await section.getByText('Connected', { exact: true }).waitFor();

  await button('Link my Telegram').click();
  const command = (await section.getByText(/^\/link /).textContent()) ?? '';
  await check();
  telegram.writes(dana, command, group);
  await section.getByText('Linked to Dana on Telegram').waitFor();
  await page.getByText('Telegram linked').waitFor();
  await check();
  await button('Unlink').click();
  await confirm('Unlink your Telegram account?', 'Unlink');
  await button('Link my Telegram').waitFor();
  await button('Disconnect').click();
  await confirm('Disconnect Telegram?', 'Disconnect');
  await expect.poll(() => section.getByRole('listitem').count()).toBe(0);
  expect(await runtime.call('bridges.list')).toEqual([]);

  await runtime.call('bridges.connectTelegram', {
    conversationId: chatId,
    botToken: telegram.token,
    externalChatId: `${dana.id}`,
  });
  await section.getByText('Messages from this private chat post as you').waitFor();
  expect(await button('Link my Telegram').count()).toBe(0);
});
