import { expect } from 'vitest';
import { idle } from '../../day/team-of-models.ts';
import { openPage } from '../../page/browser.ts';
import { uiFences } from '../../page/scripted-chat.ts';
import { connectScriptedModel } from '../../support/scripted-company.ts';
import { linesIn, say, soon } from './company-calls.ts';
import { Lab, onHosts } from './lab.ts';
import { teamOnHosts } from './team-on-hosts.ts';
import { joinCompany, setUp } from './two-homes.ts';

onHosts(
  'a colleague alone can press an answer to what she is asked, and sees whom an agent waits for, and hears once of what she missed',
  async () => {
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

    // What an agent asks her is for her to answer.
    const ask = { type: 'choice', question: 'Which colour?', options: ['Red', 'Blue'] };
    play('Manager', `@Ann one thing.\n\n${uiFences(ask)}${idle}`);
    await say(home, room, '@Manager ask Ann for the colour');
    const [hers, danas] = [
      await openPage(anns, { route: `/chat/${room}` }),
      await openPage(home, { route: `/chat/${room}` }),
    ];
    await danas.getByText('Ann is asked.').waitFor();
    expect(await danas.getByRole('button', { name: 'Red' }).isDisabled()).toBe(true);

    // What it does for her waits for the owner's yes.
    play('Manager', { tool: 'shell.exec', args: { command: 'cat diary.md' } }, `No.${idle}`);
    await say(anns, room, '@Manager What is in the diary?');
    await hers.getByText('Manager waits for Dana').first().waitFor();
    lab.cut('away');
    await hers.getByText("The company's PC cannot be reached right now").first().waitFor();
    await say(anns, room, 'Anybody?');
    await hers.getByTitle("The company's PC cannot be reached right now").last().waitFor();

    // Her PC tells of all that came meanwhile, once.
    const told = await anns.connect();
    await told.subscribe('system');
    const { id: lunch } = await home.call('chats.create', { title: 'Lunch', agentIds: [], people: [ann] });
    for (const body of ['Soup', 'Or bread?']) await say(home, lunch, body);
    await home.call('tasks.create', { title: 'Buy paper', to: ann });
    lab.plug('away');
    const notices = () =>
      told.heard<{ title: string; body: string }>('notify').map(({ title, body }) => `${title}: ${body}`);
    await expect.poll(notices, soon).toEqual(['2 new messages and 1 new to-do: Buy paper, Lunch · Dana']);
  },
);
