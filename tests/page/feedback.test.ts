import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { publicDocumentStore } from '../../common/feedback/receiver.ts';
import { transcriptionProvider, transcriptions } from '../../runtime/media/hearing/hearing.test-support.ts';
import { colleagueToken } from '../support/colleague.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { focusedName, newProfile, openPage, screens, signInAddress } from './browser.ts';
import { ChatPage } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';
import { openFeedbackPages } from './feedback-pages.ts';
import { finger, type Hand, keys, mouse } from './hands.ts';
import { say, speakingProfile, voice } from './microphone.ts';
import { button } from './models-page.ts';

const field = (page: Page) => page.getByRole('textbox', { name: 'Your feedback' });
const dock = (page: Page) => page.getByRole('region', { name: 'Feedback', exact: true });
const longName = 'All that was logged before the list went empty, and after.txt';
const onePixel = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
);

test.each(screens)(
  'a painted report waits while offline, and opens at the maker’s without secrets: $name',
  async ({ screen }) => {
    const { runtime, teamPc, mailbox, letters, page } = await openFeedbackPages({ screen });
    const problems = async () => [
      ...(await seriousProblems(page)),
      ...(screen.hasTouch ? await smallTouchTargets(page, '.feedback-form') : []),
    ];
    await runtime.call('secrets.save', { label: 'Bank', kind: 'password', value: 'correct horse' });
    mailbox.reached = false;
    await page.evaluate(() => document.querySelector('h2')?.append('\u0007 \ud83d'));
    await button(page, 'Feedback').click();
    if (!screen.hasTouch) await expect.poll(() => focusedName(page)).toBe('Your feedback');
    await field(page).fill('The list is empty for ada@example.org, who signs in with correct horse.');
    await page.getByRole('img', { name: /^Image/ }).click();
    expect(await button(page, 'Undo').isEnabled()).toBe(true);
    const chooser = page.waitForEvent('filechooser');
    await page.getByRole('button', { name: /^Add photo/ }).click();
    await (await chooser).setFiles([
      { name: 'small.png', mimeType: 'image/png', buffer: onePixel },
      { name: longName, mimeType: 'text/plain', buffer: Buffer.from('A line') },
    ]);
    await button(page, `Remove ${longName}`).click({ trial: true });
    expect(await problems()).toEqual([]);
    await button(dock(page), 'Send').click();
    await page.getByText(/^Saved /).waitFor();
    expect([await problems(), letters()]).toEqual([[], []]);
    await button(dock(page), 'Close').click();

    mailbox.reached = true;
    await page.evaluate(() => dispatchEvent(new Event('online')));
    await page.getByText(/^Feedback sent · No\. FC/).waitFor();
    expect(letters()).toHaveLength(1);
    expect(await teamPc.call('feedback.inboxFetch')).toMatchObject({ total: 1, unreadable: 0 });
    expect(await teamPc.call('feedback.inboxList')).toMatchObject([
      {
        text: 'The list is empty for [email], who signs in with secret://sec_bank.',
        view: 'chat',
        images: [{ mime: 'image/jpeg' }, { mime: 'image/jpeg' }],
        files: [{ name: longName, size: 6 }],
      },
    ]);
  },
);

const sendBy = async (hand: Hand, page: Page) =>
  hand === keys ? page.keyboard.press('Control+Enter') : hand.press(button(dock(page), 'Send'));

test.each([mouse, finger, keys])(
  'by $by, a draft outlives its page, and what was refused comes back to an empty form',
  async (hand) => {
    const { store, mailbox, letters, page } = await openFeedbackPages({ screen: hand.screen });
    const key = button(page, 'Feedback').first();
    mailbox.reached = false;
    await hand.press(key);
    await hand.enter(field(page));
    await page.keyboard.type('The first');
    await sendBy(hand, page);
    await page.getByText(/^Saved /).waitFor();
    await hand.press(button(dock(page), 'Close'));

    await hand.press(key);
    await hand.enter(field(page));
    await page.keyboard.type('The second');
    await page.reload();
    store.broken = 403;
    mailbox.reached = true;
    await page.evaluate(() => dispatchEvent(new Event('online')));
    await page.getByText('It comes back when the feedback form is empty.').waitFor();

    store.broken = undefined;
    await hand.press(key);
    await expect.poll(() => field(page).inputValue()).toBe('The second');
    await hand.enter(field(page));
    await sendBy(hand, page);
    await page.getByText(/^Feedback sent · No/).waitFor();
    await expect.poll(() => focusedName(page)).toBe('Feedback');
    await hand.press(key);
    await expect.poll(() => field(page).inputValue()).toBe('The first');
    expect(letters()).toHaveLength(1);
  },
);

test('a report leaves while the runtime is gone', async () => {
  const { runtime, letters, page } = await openFeedbackPages();
  await page.locator('dialog.feedback-form').waitFor({ state: 'attached' });
  await page.waitForLoadState('networkidle');
  await runtime.stop();
  await button(page, 'Feedback').click();
  await field(page).fill('It is gone.');
  await button(dock(page), 'Send').click();
  await page.getByText(/^Feedback sent · No/).waitFor();
  expect(letters()).toHaveLength(1);
});

test('what a colleague reports from a chat goes to the maker, and not into the chat', async () => {
  const { runtime, letters, leadToMailbox } = await openFeedbackPages();
  const { id } = await runtime.call('people.save', { name: 'Max', scopes: { spaces: 'all' } });
  const { id: chatId } = await runtime.call('chats.create', { title: 'Us', agentIds: [], people: [id] });
  const profile = await newProfile();
  await leadToMailbox(profile);
  const page = await profile.newPage();
  await page.goto(signInAddress({ url: runtime.url, token: colleagueToken(runtime, id) }, `/chat/${chatId}`));
  const chat = new ChatPage(page);
  await chat.loaded();
  await chat.send('/feedback Nobody here may read this.');
  await page.getByText(/^Feedback sent · No/).waitFor();
  expect([letters().length, await chat.texts('.human')]).toEqual([1, []]);
});

test('held, the key listens, and the words land in the form; a chat sends feedback too', async () => {
  const profile = await speakingProfile();
  const { runtime, letters, page } = await openFeedbackPages({ fake: false, profile });
  const provider = await transcriptionProvider();
  await runtime.call('accounts.add', { provider: 'compatible', baseUrl: provider.baseUrl, apiKey: provider.key });
  await runtime.call('settings.update', { routing: { allowPaidFallback: true } });
  const hearing = async () => (await runtime.call('models.uses')).find(({ use }) => use === 'stt');
  await expect.poll(hearing).toMatchObject({ state: 'ready' });
  let answer = () => {};
  const wait = new Promise<void>((resolve) => (answer = resolve));
  const texts = [{ json: { text: 'the roof leaks' }, wait }, { json: { text: 'and the door creaks' } }];
  provider.answer(transcriptions, ...texts);
  say(voice(10));
  await button(page, 'Feedback').hover();
  await page.mouse.down();
  await page.getByRole('status', { name: 'Listening' }).waitFor();
  const loud = (wave: HTMLCanvasElement) =>
    wave
      .getContext('2d')
      ?.getImageData(0, 4, wave.width, 1)
      .data.some((part) => part > 0);
  await expect.poll(() => page.locator('canvas.voice-wave').evaluate(loud)).toBe(true);
  await page.waitForTimeout(2000);
  await page.mouse.up();
  await field(page).waitFor();
  // Held again while that is still being heard, it listens as soon as it can.
  say(voice(10));
  await button(page, 'Feedback').last().hover();
  await page.mouse.down();
  await page.getByRole('status', { name: 'Starting dictation' }).waitFor();
  answer();
  await page.getByRole('status', { name: 'Listening' }).waitFor();
  await page.waitForTimeout(2000);
  await page.mouse.up();
  await expect.poll(() => field(page).inputValue()).toBe('The roof leaks and the door creaks');

  // Words that nobody has read stay here.
  provider.answer(transcriptions, { json: { text: 'and my password is hunter2' } });
  say(voice(10));
  await button(dock(page), 'Dictate').click();
  await button(dock(page), 'Stop dictation').waitFor();
  await page.waitForTimeout(2000);
  await button(dock(page), 'Send').click();
  await page.getByText('Read what was heard, then send it.').waitFor();
  expect([await field(page).inputValue(), letters()]).toEqual([
    'The roof leaks and the door creaks and my password is hunter2',
    [],
  ]);

  // A closed form does not listen.
  const heard = page.evaluateHandle(async () => {
    const { mediaDevices } = navigator;
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    return new Promise<{ stream: MediaStream }>((resolve) => {
      mediaDevices.getUserMedia = async (wanted) => {
        const stream = await open(wanted);
        resolve({ stream });
        return stream;
      };
    });
  });
  await button(dock(page), 'Dictate').click();
  await button(dock(page), 'Stop dictation').waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(async () => (await heard).evaluate(({ stream }) => stream.active)).toBe(false);

  let send = () => {};
  const typed = new Promise<void>((resolve) => (send = resolve));
  await page.route(`${publicDocumentStore}/**`, async (route) => {
    await typed;
    await route.fallback();
  });
  const chat = new ChatPage(page);
  await chat.send('/feedback It works.');
  await chat.field.press('End');
  await chat.field.pressSequentially(' Next');
  send();
  await page.getByText(/^Feedback sent · No/).waitFor();
  await expect.poll(() => chat.field.inputValue()).toBe('Next');
  expect(letters()).toHaveLength(1);
});

test.each(screens)('the maker reads, marks and deletes reports: $name', async ({ screen }) => {
  const { restartTeamPc, page: sender } = await openFeedbackPages();
  const report = async (text: string) => {
    await new ChatPage(sender).send(`/feedback ${text}`);
    await expect.poll(() => new ChatPage(sender).field.inputValue()).toBe('');
  };
  await report('The first');
  const teamPc = await restartTeamPc();
  await teamPc.call('settings.update', { onboarding: { step: 'done' } });
  const page = await openPage(teamPc, { route: '/settings/feedback', profile: await newProfile(screen) });
  await button(page, 'Open').click();
  const inbox = page.getByRole('dialog', { name: 'Feedback inbox' });
  await inbox.getByText('1 report.').waitFor();
  await report('The second');
  await button(inbox, 'Refresh').click();
  await inbox.getByText('2 reports.').waitFor();
  expect([
    ...(await seriousProblems(page)),
    ...(screen.hasTouch ? await smallTouchTargets(page, '.feedback-inbox') : []),
  ]).toEqual([]);
  // What is read stays, whatever arrives above it.
  await button(inbox, 'Mark done').click();
  await inbox.getByText('Marked done. It goes from this PC in 7 days.').waitFor();
  await inbox.getByRole('button', { name: /^The second/ }).click();
  await button(inbox, 'Delete').click();
  await inbox.getByText('Deleted from this PC.').waitFor();
  expect(await teamPc.call('feedback.inboxList')).toMatchObject([{ text: 'The first', handled: { as: 'done' } }]);
});

test('the shortcut of the desktop window opens the form over its picture', async () => {
  const { runtime, page } = await openFeedbackPages();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.addInitScript(
    (picture) => {
      const onFeedbackKey = (listener: (phase: string) => void) => Object.assign(globalThis, { feedbackKey: listener });
      Object.assign(globalThis.ostrel!, { onFeedbackKey, capture: { window: async () => picture } });
    },
    `data:image/png;base64,${onePixel.toString('base64')}`,
  );
  await page.reload();
  await expect.poll(() => page.evaluate('typeof feedbackKey')).toBe('function');
  await page.evaluate("feedbackKey('down'), feedbackKey('up')");
  await field(page).waitFor();
  expect(await page.locator('.feedback-stage img').getAttribute('src')).toContain(onePixel.toString('base64'));
});
