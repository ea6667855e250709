import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { joinAs, pcsOfOneNetwork } from '../devices/two-pcs.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { openPage } from './browser.ts';
import { ChatPage } from './chat-page.ts';
import { keepTrack, say, speakingProfile, voice } from './microphone.ts';
import { hearBoth } from './talking-over.ts';

test('two people in a call hear each other from their own PCs, unless one is muted, and until one is taken out', async () => {
  const [home, anns] = (await pcsOfOneNetwork(['Dana', 'Ann'])) as [RuntimeProcess, RuntimeProcess];
  await joinAs('member', home, anns, 'Ann');
  for (const pc of [home, anns])
    await pc.call('settings.update', { onboarding: { step: 'done' }, devices: { stun: [] } });
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const { id: mara } = await home.call('agents.create', { name: 'Mara' });
  const { id } = await home.call('chats.create', { title: 'Launch', agentIds: [mara], people: [ann] });
  await expect.poll(async () => (await anns.call('chats.list')).map((chat) => chat.id)).toContain(id);

  say(voice(60));
  const profile = await speakingProfile();
  await profile.route('**/turn/*.onnx', (request) => request.fulfill({ body: '' }));
  const pages: Page[] = [];
  for (const pc of [home, anns]) {
    const page = await openPage(pc, { route: `/chat/${id}`, profile });
    await page.evaluate(keepTrack);
    await page.evaluate(hearBoth);
    await new ChatPage(page).loaded();
    pages.push(page);
  }
  for (const page of pages) {
    await page.getByRole('button', { name: 'Join', exact: true }).first().click();
    await page.getByRole('button', { name: 'End voice' }).waitFor();
  }
  const hears = (page: Page) =>
    page.evaluate(async () => {
      const before = talkedOver().heardMs;
      await new Promise((done) => setTimeout(done, 500));
      return talkedOver().heardMs > before;
    });
  const both = () => Promise.all(pages.map(hears));
  await expect.poll(both).toEqual([true, true]);
  await pages[0]?.getByRole('button', { name: 'Mute' }).click();
  await expect.poll(both).toEqual([true, false]);
  await home.call('chats.members', { id, remove: [ann] });
  await expect.poll(() => pages[1]?.evaluate('stillOpen()')).not.toContain('a microphone');
});
