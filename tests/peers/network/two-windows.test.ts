import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import { idle } from '../../day/team-of-models.ts';
import { playApp } from '../../desktop/window/play-app.ts';
import { playScreen } from '../../desktop/window/play-screen.ts';
import { uiFences } from '../../page/scripted-chat.ts';
import { connectScriptedModel } from '../../support/scripted-company.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { chatWith, soon } from './company-calls.ts';
import { type Host, Lab, onHosts } from './lab.ts';
import { teamOnHosts } from './team-on-hosts.ts';
import { joinCompany } from './two-homes.ts';

type Screen = Awaited<ReturnType<typeof playScreen>>;

/** The app on a host, and a person before its window who goes by what it shows. */
async function appOn(lab: Lab, host: Host, screen: Screen, data?: string) {
  const app = await playApp(screen.display, {
    data,
    env: { OSTREL_TEST_LAN: '1', OSTREL_FAKE_ENGINE: '' },
    on: { command: lab.on(host), reach: (port) => lab.reach(host, port) },
  });
  const press = async (...names: string[]) => {
    for (const name of names) {
      const places = new Set<string>();
      for (let tries = 0, isFelt = false; !isFelt; tries++) {
        if (tries === 20) throw new Error(`No press meets ${name}, at ${[...places].join(' and ')}.`);
        const [x, y] = await app.finds(name);
        const [left = 0, top = 0] = screen.place();
        places.add(`${x},${y} in a window at ${left},${top}`);
        screen.press(left + x, top + y);
        isFelt = await app.felt();
      }
    }
  };
  return {
    ...app,
    press,
    tray: app.press,
    async write(field: string, text: string): Promise<void> {
      await press(field);
      screen.hands('key', 'ctrl+a');
      screen.hands('type', text);
      screen.hands('key', 'Return');
    },
    async closeWindow(): Promise<void> {
      screen.hands('key', 'alt+F4');
      await expect.poll(() => screen.title()).toBeUndefined();
    },
    /** What the desktop was given: notices to show, paths to open. */
    told: (what: 'notice' | 'path') => app.heard.flatMap(([event, text]) => (event === what ? [text] : [])),
  };
}

onHosts('a person has two PCs, each with its window, for a week', async () => {
  const lab = new Lab();
  lab.gather();
  const { address, play } = await teamOnHosts(lab, ['home', 'laptop']);
  const [desk, lap] = [await playScreen(), await playScreen()];
  const [home, fresh] = await Promise.all([appOn(lab, 'home', desk), appOn(lab, 'laptop', lap)]);
  const profile = { name: 'Dana', company: "Dana's firm" };
  await home.call('settings.update', { profile, onboarding: { completed: true, step: 'done' } });
  await connectScriptedModel(home, address, 'messages');

  // Monday: the new laptop joins, and both talk with the manager.
  await fresh.press('Connect to an existing company');
  // Whoever sits there sees who asks to join, and needs no notice of the system.
  await home.press('Chats');
  await fresh.write('Company ID or My ID', (await home.call('remote.state')).self.myId ?? '');
  await home.press('Open');
  const [request] = (await home.call('remote.state')).incoming;
  for (const pc of [home, fresh]) await pc.finds(`Code ${[...(request?.code ?? '')].join(' ')}`);
  await home.press('Accept…');
  await home.write('Device name', 'Laptop');
  await fresh.press('Yes');
  await home.finds('More for Laptop');
  await fresh.finds('New task');
  for (const pc of [home, fresh]) await pc.press('Chats', 'MManager');
  play('Manager', `Tea is in the kitchen.${idle}`, `So is the milk.${idle}`);
  await home.write('Message Manager', 'Where is the tea?');
  await fresh.finds('Tea is in the kitchen.');
  await fresh.write('Message Manager', 'And the milk?');
  await home.finds('So is the milk.');

  // Tuesday: a task is renamed on both while the laptop has no network. The later name stays, and is the last one told of.
  await home.press('Tasks');
  await home.write('New task', 'Buy paper');
  await fresh.press('Tasks');
  for (const pc of [home, fresh]) await pc.press('Buy paper');
  lab.cut('laptop');
  for (const [pc, title] of [
    [home, 'Buy red paper'],
    [fresh, 'Buy blue paper'],
  ] as const) {
    await pc.press('Chat menu', 'Rename…');
    await pc.write('Task name', title);
    await pc.finds(`Title: "${title}"`);
  }
  lab.plug('laptop');
  await home.finds('Buy blue paper');
  for (const pc of [home, fresh]) {
    await pc.finds('2 earlier updates');
    await pc.finds('Title: "Buy blue paper"');
  }

  // Wednesday: what the manager was to remind of comes while the laptop is off and no window is open, and rings once.
  const ask = { type: 'choice', question: 'Who fetches it?', options: ['Ann', 'Ben'], todo: true };
  const note = () => ({ text: 'The shop opens', at: new Date(Date.now() + 5000).toISOString(), about: 'none' });
  play('Manager', () => ({ tool: 'tasks.remind', args: note() }), `I will ring.${idle}`);
  play('Manager', `The paper is there.\n\n${uiFences(ask)}${idle}`, `Ben it is.${idle}`);
  await fresh.press('Chats', 'MManager');
  await fresh.write('Message Manager', 'Ring me when the shop opens');
  await fresh.finds('I will ring.');
  fresh.tray('Quit');
  await Promise.all([home.closeWindow(), fresh.ended]);
  await expect.poll(() => home.told('notice')).toEqual(["Dana's firm · Manager: Who fetches it?: The paper is there."]);
  const laptop = await appOn(lab, 'laptop', lap, fresh.data);
  await laptop.press('Chats', 'MManager', 'Ben');
  home.tray('Open');
  await home.press('Chats', 'MManager');
  await home.finds('Ben it is.');

  // Thursday: a file goes over.
  const path = join(tempFolder(), 'plan.txt');
  writeFileSync(path, 'Paint the door');
  home.choose(path);
  await home.press('Add', 'Files');
  await home.finds('plan.txt');
  await home.write('Message Manager', 'The plan');
  await laptop.press('plan.txt');
  await expect.poll(() => laptop.told('path').map((copy) => readFileSync(copy, 'utf8'))).toEqual(['Paint the door']);

  // A colleague calls from a PC of her own. Both windows ring, and a press before one of them is heard by her and the other.
  const anns = await lab.launch('away', { fake: false });
  await joinCompany(anns, home, 'companyId');
  const conversationId = await chatWith(anns, 'owner');
  const hers = await anns.connect();
  await hers.call('calls.start', { conversationId });
  for (const pc of [home, laptop]) await pc.finds('Ann calls');
  await laptop.press('Decline');
  const said = async () => (await anns.call('messages.list', { conversationId })).map(({ body }) => body);
  await expect.poll(said, soon).toContain('Dana declined the call.');
  expect((await home.call('calls.live')).calls).toEqual([]);

  // Friday: the laptop is removed and says so. The other one goes on.
  await home.press('D', 'Settings', 'Devices', 'More for Laptop', 'Remove');
  await home.press('Remove');
  await laptop.finds('This PC was removed from the company.');
  play('Manager', `Only the two of us.${idle}`);
  await home.press('Chats', 'MManager');
  await home.write('Message Manager', 'Who is left?');
  await home.finds('Only the two of us.');
  const told = [...home.told('notice'), ...laptop.told('notice')];
  expect(told.filter((notice) => notice.includes('Who fetches it?'))).toHaveLength(1);
});
