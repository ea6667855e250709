import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { Route } from '../../app/ui/foundation/routes/route.ts';
import { cutAtTheSides } from './accessibility.ts';
import { newProfile, openPage, phoneScreen } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';

const chatTitle = 'Grundstücksverkehrsgenehmigungszuständigkeitsübertragungsverordnung';

test('on a narrow phone with the largest text, long names leave nothing out of sight', async () => {
  const runtime = await launchSetUpRuntime();
  const hire = async (name: string, role: string) => (await runtime.call('agents.create', { name, role })).id;
  const ann = await hire('Donaudampfschifffahrtsgesellschaftskapitänin', 'Rechtsschutzversicherungsgesellschaften');
  const omar = await hire('عبد الرحمن بن محمد الأنصاري القرطبي', 'مسؤول العلاقات العامة والتواصل');
  const { id: chat } = await runtime.call('chats.create', { title: chatTitle, agentIds: [ann, omar] });
  const { id: direct } = await runtime.call('chats.direct', { memberId: ann });
  const { id: task } = await runtime.call('tasks.create', { title: `${chatTitle} lesen`, to: 'me' });
  await runtime.call('messages.send', { conversationId: chat, body: chatTitle });

  const profile = await newProfile({ ...phoneScreen, viewport: { width: 360, height: 740 } });
  const page = await openPage(runtime, { route: '/chats', profile });
  await page.locator('.chat-row').first().waitFor();
  await page.evaluate(() => Object.assign(localStorage, { 'ot.labelPx': '17', 'ot.textPx': '24' }));
  const routes: Record<Route['view'], string[]> = {
    chats: ['chats'],
    chat: [`chat/${chat}`, `chat/${direct}`],
    tasks: ['tasks', `tasks/${task}`],
    calls: ['calls'],
    team: ['team', `team/${ann}`, `team/${omar}/work`, `team/${ann}/prompt`],
    settings: await settingsPages(page),
  };
  for (const route of Object.values(routes).flat()) {
    await page.evaluate((hash) => void (location.hash = hash), `#/${route}`);
    await page.reload();
    await page.locator('.opening-screen').waitFor({ state: 'detached' });
    await page.locator('main :is(h2, .message, .rows, button)').first().waitFor();
    await expect.poll(() => page.locator('main :is(.spinner, .loading):visible').count()).toBe(0);
    expect(await cutAtTheSides(page), route).toEqual([]);
  }
});

/** Wherever the list of settings leads. */
async function settingsPages(page: Page): Promise<string[]> {
  const found: string[] = [];
  const rows = page.locator('.settings-nav button');
  do {
    await page.evaluate(() => void (location.hash = '#/settings'));
    await rows.nth(found.length).click();
    await page.waitForURL(/#\/settings\/./);
    found.push(new URL(page.url()).hash.slice(2));
    await page.evaluate(() => void (location.hash = '#/settings'));
    await rows.first().waitFor();
  } while (found.length < (await rows.count()));
  return found;
}
