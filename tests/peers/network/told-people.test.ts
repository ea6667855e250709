import { expect } from 'vitest';
import { idle } from '../../day/team-of-models.ts';
import { openPage } from '../../page/browser.ts';
import { uiFences } from '../../page/scripted-chat.ts';
import type { RuntimeProcess } from '../../support/runtime-process.ts';
import { connectScriptedModel } from '../../support/scripted-company.ts';
import { linesIn, say, soon } from './company-calls.ts';
import { Lab, onHosts } from './lab.ts';
import { teamOnHosts } from './team-on-hosts.ts';
import { joinCompany, setUp } from './two-homes.ts';

/** The titles of what the person at that PC is told from now on. */
async function hearing(pc: RuntimeProcess): Promise<() => string[]> {
  const page = await pc.connect();
  await page.subscribe('system');
  return () => page.heard<{ title: string }>('notify').map(({ title }) => title);
}

onHosts('a colleague hears at her own PC, once, of what is for her, and sees whom an agent waits for', async () => {
  const lab = new Lab();
  lab.gather();
  const { address, play } = await teamOnHosts(lab, ['home', 'away']);
  const home = await lab.launch('home', { fake: false });
  await setUp(home, 'Dana');
  await connectScriptedModel(home, address, 'messages');
  const anns = await lab.launch('away', { fake: false });
  await joinCompany(anns, home, 'companyId');
  const [{ id: manager } = { id: '' }] = await home.call('agents.list');
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const { id: room } = await home.call('chats.create', { title: 'Launch', agentIds: [manager], people: [ann] });
  await say(home, room, 'Welcome');
  await expect.poll(() => linesIn(anns, room).catch(() => []), soon).toEqual(['Welcome']);

  // Her PC is off while lines and a task come.
  await anns.stop();
  for (const body of ['The room is booked', 'And the band']) await say(home, room, body);
  await home.call('tasks.create', { title: 'Buy paper', to: ann });
  const back = await lab.launch('away', { data: anns.data, fake: false });
  const [annHears, danaHears] = [await hearing(back), await hearing(home)];
  const news = '2 new messages and 1 new to-do';
  await expect.poll(annHears, soon).toEqual([news]);

  // What an agent asks her rings there alone, and only she can press an answer.
  const ask = { type: 'choice', question: 'Which colour?', options: ['Red', 'Blue'] };
  play('Manager', `@Ann one thing.\n\n${uiFences(ask)}${idle}`);
  await say(home, room, '@Manager ask Ann for the colour');
  await expect.poll(annHears, soon).toContain('Manager · Launch');
  const [hers, danas] = [
    await openPage(back, { route: `/chat/${room}` }),
    await openPage(home, { route: `/chat/${room}` }),
  ];
  await danas.getByText('Ann is asked.').waitFor();
  expect(await danas.getByRole('button', { name: 'Red' }).isDisabled()).toBe(true);
  expect(danaHears()).toEqual([]);

  // What it does for her waits for the owner's yes.
  play('Manager', { tool: 'shell.exec', args: { command: 'cat diary.md' } }, `No.${idle}`);
  await say(back, room, '@Manager What is in the diary?');
  await hers.getByText('Manager waits for Dana').first().waitFor();
  lab.cut('away');
  await hers.getByText("The company's PC cannot be reached right now").first().waitFor();
  await say(back, room, 'Anybody?');
  await hers.getByTitle("The company's PC cannot be reached right now").last().waitFor();
});
