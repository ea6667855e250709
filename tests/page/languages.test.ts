import { expect, test } from 'vitest';
import { newProfile, openPage } from './browser.ts';
import { ChatPage, launchSetUpRuntime } from './chat-page.ts';

const names = ['Ann', '李明', 'İpek', 'Łukasz', 'أحمد'] as const;

/** A team whose members write in their own languages, with their chat open. The agents are paused. */
async function openMixedTeam() {
  const runtime = await launchSetUpRuntime();
  const agentIds: string[] = [];
  for (const name of names) {
    const { id } = await runtime.call('agents.create', { name, role: 'Writer' });
    await runtime.call('agents.update', { id, patch: { status: 'paused' } });
    agentIds.push(id);
  }
  const { id: chatId } = await runtime.call('chats.create', { title: 'Spotkania w Łodzi', agentIds });
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile: await newProfile() });
  const chat = new ChatPage(page);
  await chat.loaded();
  const lines = async () =>
    (await runtime.call('messages.list', { conversationId: chatId })).filter(
      ({ authorKind }) => authorKind === 'human',
    );
  return { runtime, page, chat, chatId, idOf: (name: (typeof names)[number]) => agentIds[names.indexOf(name)], lines };
}

test('a word is composed, confirmed and sent, and wakes whom the line names', async () => {
  const { page, chat, idOf, lines } = await openMixedTeam();
  const keyboard = await page.context().newCDPSession(page);
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  await chat.field.focus();
  await page.keyboard.type('请@李');
  await page.getByRole('option', { name: /李明/ }).waitFor();
  await page.keyboard.press('Enter');
  await compose('kan');
  await chat.field.dispatchEvent('keydown', { key: 'Enter', isComposing: true });
  await keyboard.send('Input.insertText', { text: '看会议记录' });
  // Safari tells of the key that confirmed the word once that stands there.
  await chat.field.dispatchEvent('keydown', { key: 'Enter', keyCode: 229 });
  await page.keyboard.type('。');
  expect(await lines()).toEqual([]);
  await page.keyboard.press('Enter');
  await expect.poll(lines).toMatchObject([{ body: '请@李明 看会议记录。', mentions: [idOf('李明')] }]);
  await chat.send('@lukasz i @ipek: 明天见');
  await expect.poll(lines).toMatchObject([{}, { mentions: [idOf('Łukasz'), idOf('İpek')] }]);
});

test('lists find and mark words of every language, and show each from its own side', async () => {
  const { runtime, page, chat } = await openMixedTeam();
  await chat.send('明天的会议记录在这里，请大家看一下');
  await chat.send('اجتماع الفريق غدًا');
  await page.getByRole('button', { name: 'Search chats and people' }).click();
  const found: [typed: string, marked: string][] = [
    ['会议', '会议'],
    ['اجتماع', 'اجتماع'],
    ['lodzi', 'Łodzi'],
    ['ipek', 'İpek'],
  ];
  for (const [typed, marked] of found) {
    await page.getByRole('searchbox').fill(typed);
    await page.locator('.chat-list mark', { hasText: marked }).first().waitFor();
  }
  await runtime.call('tasks.create', { title: 'اتصل بأحمد', to: 'me' });
  await runtime.call('tasks.create', { title: 'Zadzwoń do Łukasza', to: 'me' });
  await page.goto(`${new URL(page.url()).origin}/#/tasks`);
  const direction = (text: string) =>
    page
      .getByText(text, { exact: true })
      .first()
      .evaluate((title) => getComputedStyle(title).direction);
  expect([await direction('اتصل بأحمد'), await direction('Zadzwoń do Łukasza')]).toEqual(['rtl', 'ltr']);
});
