import { writeFileSync } from 'node:fs';
import { join as joinPath } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { newTeamKeyPair } from '../../common/feedback/sealed-report.ts';
import { colleagueToken } from '../support/colleague.ts';
import { newProfile, phoneScreen, signInAddress } from './browser.ts';
import { pagesFor } from './feedback-pages.ts';
import { homeAndPhone, join } from './plain-phone.ts';

const show = (page: Page, route: string) => page.evaluate((hash) => void (location.hash = hash), `#/${route}`);

test('over plain http, a page of settings that texts name says how it opens, and none loads for ever', async () => {
  const { publicKey } = await newTeamKeyPair();
  const ui = pagesFor({ publicKey, project: 'tamsel-feedback', apiKey: `AIza${'x'.repeat(35)}` });
  const { home, network, profile, code, at } = await homeAndPhone(ui);
  network.lead({ [at]: at });
  const phone = await profile.newPage();
  await phone.goto(code.origin);
  await phone.getByText(/^To connect it, .* scan the QR code there/).waitFor();
  await join(home, phone, code.href);
  await show(phone, 'settings/models');
  const way = 'needs HTTPS: see Settings › Devices.';
  await phone.getByText(`Settings › Models ${way}`).waitFor();
  await show(phone, 'calls');
  await phone.getByText('Calling needs HTTPS: see Settings › Devices.').waitFor();
  expect(await phone.getByRole('button', { name: /^(New call|Call |Dictate)/ }).count()).toBe(0);
  await show(phone, 'settings');
  await phone.getByText(`The rest (Models, Secrets, Apps, About) ${way}`).waitFor();
  await show(phone, 'settings/calls');
  await phone.getByText(`This ${way}`).waitFor();
  await phone.getByText('Stop words').waitFor();
  await phone.getByRole('button', { name: 'Feedback', exact: true }).click();
  await phone.getByText('Sending feedback needs HTTPS: see Settings › Devices.').waitFor();

  const { id } = await home.call('people.save', { name: 'Max' });
  const hers = await (await newProfile(phoneScreen)).newPage();
  await hers.goto(signInAddress({ url: code.origin, token: colleagueToken(home, id) }, '/settings/devices'));
  await hers.getByText('This needs HTTPS: ask the owner for such an address.').waitFor();
  await show(hers, 'settings/general');
  await hers.getByText('Used by its agents').waitFor();
  for (const owners of ['Time zone', 'Companies are managed on the PC'])
    expect(await hers.getByText(owners).count()).toBe(0);
});

test('a file from an agent has room for its name on a small phone, and opens over plain http', async () => {
  const { home, chatId, network, profile, code, at } = await homeAndPhone();
  network.lead({ [at]: at });
  const [agent] = await home.call('agents.list');
  await home.call('agents.update', { id: agent!.id, patch: { status: 'idle' } });
  const path = 'Report for the board.md';
  writeFileSync(joinPath(home.data, 'workspace', path), 'All is well.');
  await home.call('messages.send', {
    conversationId: chatId,
    body: `[[ui:${JSON.stringify({ type: 'file', path })}]]`,
  });
  const phone = await profile.newPage();
  await phone.setViewportSize({ width: 360, height: 740 });
  await join(home, phone, code.href);
  await show(phone, `chat/${chatId}`);
  const name = phone.locator('.tile b', { hasText: path });
  expect((await name.boundingBox())!.width).toBeGreaterThan(150);
  await phone.getByRole('button', { name: 'Open', exact: true }).tap();
  await phone.getByText('All is well.').waitFor();
});
