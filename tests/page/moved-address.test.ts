import { hostname } from 'node:os';
import { expect, test } from 'vitest';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { ChatPage, storedBodies } from './chat-page.ts';
import { homeAndPhone, join } from './plain-phone.ts';

const name = `${hostname().toLowerCase()}.local`;

test('a phone joins by the PC’s name where that is known, and what waits on it arrives once the PC has another address', async () => {
  const { home, chatId, network, profile, code, at } = await homeAndPhone();
  network.lead({ [at]: at, [name]: at });
  const phone = await profile.newPage();
  await join(home, phone, code.href);
  expect(new URL(phone.url()).hostname).toBe(name);
  await phone.evaluate((hash) => void (location.hash = hash), `#/chat/${chatId}`);
  const chat = new ChatPage(phone);
  await chat.loaded();
  network.lead({});
  await chat.field.fill('Are you there?');
  await phone.getByRole('button', { name: 'Send', exact: true }).tap();
  await expect.poll(() => chat.texts('.waiting')).toEqual(['Are you there?']);
  network.lead({ [name]: '127.0.0.1' });
  await expect.poll(() => chat.settled()).toEqual(['Are you there?']);
  expect(await storedBodies(home, chatId)).toEqual(['Are you there?']);
});

test('where the name is unknown, the phone says what to do, and its text can be taken along', async () => {
  const { home, chatId, network, profile, code, at } = await homeAndPhone();
  network.lead({ [at]: at });
  const phone = await profile.newPage();
  await phone.clock.install();
  await join(home, phone, code.href);
  expect(new URL(phone.url()).hostname).toBe(at);
  await phone.evaluate((hash) => void (location.hash = hash), `#/chat/${chatId}`);
  const chat = new ChatPage(phone);
  await chat.loaded();
  network.lead({});
  await chat.field.fill('Are you there?');
  await phone.getByRole('button', { name: 'Send', exact: true }).tap();
  await chat.field.fill('And a draft');
  await expect.poll(() => chat.texts('.waiting')).toEqual(['Are you there?']);
  await phone.clock.runFor(65_000);
  await phone.getByText(/Scan the code again on the PC · copy 2 unsent texts first/).waitFor();
  expect([...(await seriousProblems(phone)), ...(await smallTouchTargets(phone))]).toEqual([]);
  if (process.env.SHOTS) await phone.screenshot({ path: `${process.env.SHOTS}/lost.png` });
  await phone.getByRole('button', { name: 'Copy', exact: true }).tap();
  await phone.getByText('Copied').waitFor();

  const newAddress = '198.51.100.7';
  network.lead({ [newAddress]: at });
  const next = await profile.newPage();
  code.hostname = newAddress;
  const request = await join(home, next, code.href);
  expect(request).toMatchObject({ deviceKind: 'browser' });
  await next.evaluate((hash) => void (location.hash = hash), `#/chat/${chatId}`);
  const again = new ChatPage(next);
  await again.field.press('Control+v');
  await expect.poll(() => again.field.inputValue()).toBe('Are you there?\n\nAnd a draft');
});
