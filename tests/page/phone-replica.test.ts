import { expect, test } from 'vitest';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { PhoneApp, unitsOf, type WireUnit } from './phone-app.ts';

const shots = process.env.SHOTS;
const shoot = (phone: PhoneApp, name: string) =>
  shots ? phone.page.screenshot({ path: `${shots}/${name}.png` }) : undefined;

const claim = (units: WireUnit[]) => ({ '1.1': units.length });

/** A phone that its PC has brought up to date, opened again without a link. */
async function syncedPhone() {
  const runtime = await launchSetUpRuntime();
  const { chatId, agentId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  for (let n = 1; n <= 70; n++) await runtime.call('messages.send', { conversationId: chatId, body: `line ${n}` });
  const phone = await PhoneApp.open(runtime);
  await phone.page.locator('.chat-row').first().waitFor();
  const units = unitsOf(runtime);
  expect(await phone.ask('sync.have')).toMatchObject({ result: { seen: {}, all: {} } });
  expect(await phone.ask('sync.units', { units, seen: claim(units) })).toMatchObject({
    result: { seen: claim(units) },
  });
  await phone.link(false);
  await phone.page.reload();
  return { runtime, chatId, agentId, phone, units, chat: new ChatPage(phone.page) };
}

test('a phone opens without a link, and catches up', async () => {
  const { phone, chat, chatId } = await syncedPhone();
  await phone.page.locator('.chat-row').first().waitFor();
  await shoot(phone, 'offline-list');
  await phone.page.evaluate((id) => (location.hash = `/chat/${id}`), chatId);
  await chat.loaded();
  await expect.poll(async () => (await chat.settled()).at(-1)).toBe('line 70');
  await shoot(phone, 'offline-chat');
});
