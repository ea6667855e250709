import { expect, test } from 'vitest';
import { turnModels } from '../../common/models/helper-speech-models.ts';
import { letHear, plantModel } from '../support/speech-models.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { openPage } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';
import { finger, mouse } from './hands.ts';
import { say, silence, speakingProfile } from './microphone.ts';

test.each([mouse, finger])(
  'by $by, the person calls two agents, lets a third in, shows the camera, and finds the call again',
  async (hand) => {
    const runtime = await launchSetUpRuntime();
    for (const model of turnModels) plantModel(runtime.data, model);
    await letHear(runtime);
    const hire = async (name: string) => (await runtime.call('agents.create', { name, role: 'Writer' })).id;
    const [ann] = [await hire('Ann'), await hire('Bob'), await hire('Cleo')];
    say(silence(1));
    const profile = await speakingProfile(hand.screen);
    await profile.grantPermissions(['microphone', 'camera']);
    const page = await openPage(runtime, { route: '/calls', profile });
    const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
    const isSound = async () => {
      expect(await seriousProblems(page)).toEqual([]);
      if (hand === finger) expect(await smallTouchTargets(page)).toEqual([]);
    };

    await hand.press(button('New call').first());
    const sheet = page.getByRole('dialog', { name: 'Call' });
    await sheet.getByRole('searchbox').fill('ann');
    // Enter belongs to the field: it must not call the whole company.
    await sheet.getByRole('searchbox').press('Enter');
    await hand.press(sheet.getByRole('checkbox', { name: /^Ann/ }));
    await sheet.getByRole('searchbox').fill('');
    await hand.press(sheet.getByRole('checkbox', { name: /^Bob/ }));
    await isSound();
    expect((await runtime.call('calls.live')).calls).toEqual([]);
    await hand.press(sheet.getByRole('button', { name: 'Call Ann and Bob' }));

    const view = page.getByRole('region', { name: /^Call in / });
    const present = view.getByRole('list', { name: 'In the call' }).getByRole('listitem');
    await expect.poll(() => present.count()).toBe(2);
    await hand.press(view.getByRole('button', { name: 'Add to the call' }));
    const people = page.getByRole('dialog', { name: 'Add to the call' });
    await hand.press(people.getByRole('switch', { name: 'Whole system' }));
    await hand.press(people.getByRole('button', { name: /^Cleo/ }));
    await expect.poll(() => present.count()).toBe(3);
    await isSound();
    await hand.press(people.getByRole('button', { name: 'Close' }));

    await hand.press(view.getByRole('button', { name: 'Audio devices' }));
    await hand.press(page.getByRole('menuitemcheckbox', { name: 'Show camera' }));
    await view.getByText('Sharing your camera').waitFor();
    const [call] = (await runtime.call('calls.live')).calls;
    const look = { conversationId: call?.conversationId, mentions: [ann], body: 'What do you see? [[tool:call.look]]' };
    await runtime.call('messages.send', look);
    await view.getByText(/ looked · /).waitFor();
    await isSound();

    await hand.press(view.getByRole('button', { name: 'Shrink the call' }));
    await hand.press(button('Back to the call (sharing your camera)'));
    await hand.press(view.getByRole('button', { name: 'End call' }));
    await view.waitFor({ state: 'detached' });
    await expect.poll(async () => (await runtime.call('calls.live')).calls).toEqual([]);
    await hand.press(page.getByRole('log').getByRole('button', { name: /^Call ended/ }));
    await page.getByRole('dialog').getByText('In: Ann, Bob and Cleo').waitFor();
    await isSound();

    if (hand === finger) return;
    await page.keyboard.press('Escape');
    await page.keyboard.press('Control+k');
    await page.getByRole('option', { name: "Call everyone Tamsel brings in who's needed" }).waitFor();
    await page.keyboard.type('call cl');
    await page.getByRole('option', { name: 'Call Cleo', selected: true }).waitFor();
    await page.keyboard.press('Enter');
    await expect.poll(() => present.allTextContents()).toEqual([expect.stringContaining('Cleo')]);
    expect(page.url()).toContain((await runtime.call('calls.live')).calls[0]?.conversationId);
  },
);
