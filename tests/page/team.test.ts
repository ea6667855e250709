import { expect, test } from 'vitest';
import { deferred } from '../../common/deferred.ts';
import { hourMs } from '../../common/time/durations.ts';
import { wavFile } from '../../runtime/media/audio/wav-file.ts';
import { colleagueToken } from '../support/colleague.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { focusedName, screens } from './browser.ts';
import { finger, keys, mouse } from './hands.ts';
import { openTeam } from './team-page.ts';

test.each([mouse, finger, keys])('an agent is hired, moved, paused, archived and restored by $by', async (hand) => {
  const { page, link, runtime, scout, row, button, item, field, stored, goTo } = await openTeam({
    screen: hand.screen,
  });
  const choose = async (name: string) => {
    await hand.press(page.locator('.title-menu button'));
    await hand.press(item(name));
  };
  await hand.press(button('Add'));
  await hand.press(item('Agent'));
  await field('Role').fill('Bookkeeper');
  await field('Name').fill('Bea');
  link.refuse = ({ method }) => (method === 'agents.create' ? { code: 'internal', message: 'Broken.' } : undefined);
  await field('Name').press('Enter');
  await page.getByText('Agent could not be created').waitFor();
  link.refuse = () => undefined;
  await hand.press(button('Create'));
  await page.getByRole('heading', { level: 1, name: 'Bea' }).waitFor();
  const { id } = (await runtime.call('agents.list')).find(({ name }) => name === 'Bea')!;

  await choose('Move under…');
  const manager = page.getByRole('radio', { name: /^Scout/ });
  if (hand === keys) await hand.enter(page.getByRole('radio', { checked: true }));
  await (hand === keys ? hand.enter(manager) : hand.press(manager));
  await hand.press(button('Move'));
  await page.locator('.facts').getByRole('button', { name: 'Scout' }).waitFor();
  await choose('Pause');
  await page.locator('.identity').getByText('Paused').waitFor();
  expect(await stored(id)).toMatchObject({ managerId: scout, status: 'paused' });

  await choose('Export');
  expect(await page.getByRole('checkbox', { checked: true }).count()).toBe(0);
  const [file] = await Promise.all([page.waitForEvent('download'), hand.press(button('Export'))]);
  expect(file.suggestedFilename()).toBe('Bea.tamsel-agent.json');
  await choose('Archive');
  await hand.press(button('Archive'));
  await page.waitForURL(/#\/team$/);
  await hand.press(button('Archived (1)'));
  await hand.hold(row('Bea'));
  await runtime.call('agents.create', { name: 'Bea' });
  await hand.press(item('Restore'));
  await page.getByText('Bea is now called Bea 2').waitFor();
  await button('Archived (1)').waitFor({ state: 'detached' });
  await goTo(`/${id}`);
  await button('Edit').waitFor();
});

test('dragging changes a reporting line, but never into a circle; folds are remembered', async () => {
  const { page, link, scout, vera, tom, row, button, stored, goTo } = await openTeam();
  await button("2 in Scout's team").click();
  await goTo(`/${tom}`);
  const markedBy = async (from: string, to: string) => {
    await row(from).hover();
    await page.mouse.down();
    for (const _ of [1, 2]) await row(to).hover();
    const marked = await page.locator('[data-drop-target]').count();
    await page.mouse.up();
    return marked;
  };
  expect(await markedBy('Scout', 'Tom')).toBe(0);
  expect(link.sent('agents.update')).toEqual([]);
  expect(await markedBy('Tom', 'Scout')).toBe(1);
  await expect.poll(async () => (await stored(tom)).managerId).toBe(scout);
  await row('You').dragTo(row('Vera'));
  await expect.poll(async () => (await stored(vera)).managerId).toBeUndefined();
  await page
    .locator('.status-note', { hasText: 'Vera reports to You now' })
    .getByRole('button', { name: 'Undo' })
    .click();
  await expect.poll(async () => (await stored(vera)).managerId).toBe(scout);

  await goTo('');
  await page.reload();
  await page.getByRole('group', { name: 'Reports of Scout' }).getByText('Tom').waitFor();
  await button('Search the team').click();
  await page.keyboard.type('design');
  await expect.poll(() => page.locator('.team-row b').allTextContents()).toEqual(['Max']);
  await page.keyboard.type('zz');
  await page.getByText('Nobody found').waitFor();
});

test('an edit loses neither what was typed nor what was changed meanwhile', async () => {
  const { page, runtime, scout, row, button, field, stored } = await openTeam();
  const instructions = async () => (await runtime.call('agents.instructions', { id: scout })).text.trim();
  await row('Scout').click();
  await button('Edit').click();
  await field('Name').fill('Market  Scout');
  await field('Instructions').fill('Mine.');
  await row('Manager').click();
  await button('Edit').waitFor();
  await row('Scout').click();
  const avatar = { kind: 'emoji', value: '🦊' } as const;
  await runtime.call('agents.update', { id: scout, patch: { role: 'Finder', avatar, instructions: 'Theirs.' } });
  await button('Save').click();
  await page.getByText(/Could not save · The instructions changed/).waitFor();
  expect([await instructions(), await field('Instructions').inputValue()]).toEqual(['Theirs.', 'Mine.']);

  await page.getByText('The new text', { exact: true }).click();
  await page.locator('.agent-editor').getByText('Theirs.').waitFor();
  await button('Keep mine').click();
  await button('Save').click();
  await page.locator('.agent-instructions').getByText('Mine.').waitFor();
  expect(await stored(scout)).toMatchObject({ name: 'Market Scout', role: 'Finder', avatar });
  expect([await instructions(), await focusedName(page)]).toEqual(['Mine.', 'Edit']);
});

test('a picture becomes the avatar by its centred square; a voice is asked for, and a portrait where one can be made', async () => {
  const { page, link, scout, row, button, stored } = await openTeam();
  await row('Scout').click();
  await button('Edit').click();
  await page.getByRole('radio', { name: 'Image' }).click();
  const upload = async (buffer: Buffer) => {
    const [chooser] = await Promise.all([page.waitForEvent('filechooser'), button('Upload image').click()]);
    await chooser.setFiles({ name: 'wide.png', mimeType: 'image/png', buffer });
  };
  await upload(Buffer.from('no picture'));
  await page.getByText('This image cannot be read here. Choose a PNG').waitFor();
  const blueBetweenRed = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 900, height: 300 });
    const pen = canvas.getContext('2d')!;
    for (const [third, fillStyle] of ['red', 'blue', 'red'].entries())
      Object.assign(pen, { fillStyle }).fillRect(third * 300, 0, 300, 300);
    return canvas.toDataURL().split(',')[1]!;
  });
  await upload(Buffer.from(blueBetweenRed, 'base64'));
  await button('Choose another image').waitFor();

  await page.getByRole('combobox', { name: 'Voice' }).click();
  await page.getByRole('option', { name: 'Sage · high voice' }).click();
  link.answer = ({ method }) => (method === 'agents.voiceSample' ? { audio: silence, mime: 'audio/wav' } : undefined);
  await page.evaluate(() => {
    const { play } = Audio.prototype;
    Audio.prototype.play = function () {
      return play.call(this).then(() => document.body.setAttribute('data-played', ''));
    };
  });
  await button('Play this voice').click();
  await page.locator('[data-played]').waitFor();
  await button('Save').click();
  const shown = await page.locator('.identity img').evaluate(async (image: HTMLImageElement) => {
    await image.decode();
    const pen = new OffscreenCanvas(256, 256).getContext('2d')!;
    pen.drawImage(image, 0, 0);
    return [image.naturalWidth, image.naturalHeight, ...[3, 252].map((x) => pen.getImageData(x, 9, 1, 1).data.join())];
  });
  expect(shown).toEqual([256, 256, '0,0,255,255', '0,0,255,255']);
  expect((await stored(scout)).voice).toEqual({ name: 'sage' });

  await button('Edit').click();
  expect(link.refusedByRuntime).toEqual([]);
  await button('Make a new portrait').click();
  await page.getByText(/ is not set up: .*Settings › Models/).waitFor();
});

const silence = wavFile([new Uint8Array(4800)]).toString('base64');

test('the tree shows who works; all work is stopped and resumed', async () => {
  const { page, runtime, scout, row, button, item } = await openTeam();
  const { id: conversationId } = await runtime.call('chats.direct', { memberId: scout });
  await runtime.call('messages.send', { conversationId, body: '[[hang:shell]]' });
  await row('Scout').locator('.avatar.working').waitFor();
  await page.getByText(/agents · 1 working/).waitFor();
  await page.locator('.rail .profile-button').click();
  await item('Stop all agent work').click();
  await page.getByText(/agents · 0 working/).waitFor();
  await page.getByText(/^Agent work stopped/).waitFor();
  await button('Resume').click();
  await expect.poll(async () => (await runtime.call('work.state')).stopped).toBe(false);
});

test('a person is added, limited to a space, and loses their access', async () => {
  const { page, runtime, link, max, row, button, item, field, goTo } = await openTeam();
  const person = async () => (await runtime.call('people.list')).find(({ id }) => id === max);
  const choose = async (name: string) => {
    await page.locator('.title-menu button').click();
    await item(name).click();
  };
  await goTo('/person/new');
  await field('Name').fill('Ida');
  await field('Name').press('Enter');
  await row('Ida').waitFor();
  await choose('Remove');
  await button('Remove').click();
  await page.waitForURL(/#\/team$/);

  const { id: brand } = await runtime.call('spaces.save', { name: 'Brand', kind: 'brand' });
  await runtime.call('spaces.save', { name: 'Home', kind: 'private' });
  await runtime.call('people.save', { id: max, scopes: { spaces: [brand] } });
  // The dialogs do not depend on the list being shown.
  await page.keyboard.press('Control+b');
  await goTo(`/person/${max}`);
  await choose('Edit');
  for (const on of [true, false]) await page.getByLabel('Also your private agents').setChecked(on);
  await field('Title').fill('Artist');
  await field('Title').press('Enter');
  await page.getByText('Artist · Invited').waitFor();
  expect((await person())?.scopes.spaces).toEqual([brand]);

  await runtime.call('chats.create', { title: 'Us', agentIds: [], people: [max] });
  await choose('Devices and chats');
  for (const text of ['No device yet.', 'Us', 'History'])
    await page.getByRole('dialog').getByText(text, { exact: true }).waitFor();
  await button('Done').click();
  link.push('person.upserted', { ...(await person()), status: 'active' });
  await choose('Remove access');
  await button('Remove access').click();
  await expect.poll(async () => (await person())?.status).toBe('revoked');
});

test("a colleague's page shows what their calendar holds next, or says why it cannot", async () => {
  const { page, link, max, goTo } = await openTeam();
  const startAt = new Date().setHours(24 + 10, 0, 0, 0);
  const entries = [{ title: 'Dentist', kind: 'event', startAt, endAt: startAt + hourMs }];
  link.answer = ({ method }) => (method === 'calendar.person' ? { reachable: true, entries } : undefined);
  const calendar = page.getByRole('region', { name: 'Calendar' });
  await goTo(`/person/${max}`);
  await calendar.getByText('Dentist').waitFor();
  await calendar.getByText('Tomorrow · 10:00–11:00').waitFor();

  link.answer = () => undefined;
  await goTo('');
  await goTo(`/person/${max}`);
  await calendar.getByText('No calendar of Max is reachable from this PC').waitFor();
});

test.each([
  { as: 'member', adds: 0, menu: ['Message'] },
  { as: 'ceo', adds: 1, menu: ['Message', 'Duplicate…', 'Change reports-to…', 'Move under…', 'Pause', 'Archive'] },
] as const)('a $as is offered only what they may do', async ({ as, adds, menu }) => {
  const { runtime, page, link, scout, row, button, field, stored, goTo } = await openTeam({ as });
  await row('Scout').click();
  await page.locator('.facts dd .member-link:enabled').first().waitFor();
  expect([await button('Add').count(), await button('Edit').count()]).toEqual([adds, adds]);
  expect((await page.locator('[draggable=true].team-row').count()) > 0).toBe(as === 'ceo');
  await row('Scout').click({ button: 'right' });
  await expect.poll(() => page.getByRole('menuitem').allTextContents()).toEqual(menu);
  await page.keyboard.press('Escape');
  if (as === 'ceo') {
    await button('Edit').click();
    await field('Role').fill('Finder');
    await field('Role').press('Enter');
    await expect.poll(async () => (await stored(scout)).role).toBe('Finder');
  }
  if (as === 'ceo') {
    const { id: pia } = await runtime.call('people.save', { name: 'Pia' });
    const { id: kim } = await runtime.call('people.save', { name: 'Kim' });
    const pias = await runtime.connect({ token: colleagueToken(runtime, pia) });
    await pias.call('chats.create', { title: 'Among us', agentIds: [], people: [kim] });
    await goTo(`/person/${pia}`);
    await page.locator('.title-menu button').click();
    await page.getByRole('menuitem', { name: 'Devices and chats' }).click();
    await page.getByRole('dialog').getByText('Among us').waitFor();
    expect(await button('Join').count()).toBe(0);
    await button('Done').click();
  }
  await goTo('/person/human');
  await page.getByRole('heading', { name: 'Max (you)' }).waitFor();
  await goTo('/person/new');
  await (as === 'ceo'
    ? field('Title')
    : page.getByText('People are added on a device of the company’s CEO.')
  ).waitFor();
  expect(link.refusedByRuntime).toEqual([]);
});

test('loading, failed and empty, the screens say so', async () => {
  const { page, link, scout, max, row, button, item, goTo } = await openTeam();
  const failure = { code: 'internal', message: 'Broken.' } as const;
  const spaces = deferred<typeof failure>();
  link.refuse = ({ method }) =>
    method === 'spaces.list'
      ? spaces.promise
      : /^agents.(instructions|core|prompt|update)/.test(method)
        ? failure
        : undefined;
  await page.reload();
  await page.locator('.team-nav').getByText('Loading…').waitFor();
  spaces.resolve(failure);
  await row('Scout').click({ button: 'right' });
  await item('Pause').click();
  await page.getByText('Could not pause · Broken.').waitFor();
  await goTo(`/${scout}`);
  for (const what of ['The instructions', 'Its files and skills', 'The system prompt'])
    await page.getByText(`${what} could not be read.`).waitFor();
  expect(await button('Edit').isDisabled()).toBe(true);
  link.refuse = () => undefined;
  await button('Retry').click();
  await page.locator('.agent-instructions').waitFor();
  link.refuse = ({ method }) => (['devices.list', 'people.audit'].includes(method) ? failure : undefined);
  await goTo(`/person/${max}`);
  await page.locator('.title-menu button').click();
  await item('Devices and chats').click();
  for (const what of ['Their PCs', 'The history']) await page.getByText(`${what} could not be read.`).waitFor();
  expect(await page.getByText('No device yet.').count()).toBe(0);
  await button('Done').click();
  await goTo('/person/per_gone');
  await page.getByText('This person is not in the organisation.').waitFor();
  link.answer = ({ method }) => (method === 'agents.list' ? [] : undefined);
  await page.reload();
  await page.getByText('No agents yet').waitFor();
});

test("a chat's header, authors and members lead to the agent's page", async () => {
  const { page, runtime, scout, row, button, item } = await openTeam();
  await row('Scout').click({ button: 'right' });
  await item('Message').click();
  const { id: conversationId } = await runtime.call('chats.direct', { memberId: scout });
  await runtime.call('messages.send', { conversationId, body: 'Hello' });
  await page.locator('.chat-title').click();
  for (const within of [
    page.locator('.chat-header > button'),
    page.getByRole('log').getByRole('button', { name: 'Scout', exact: true }),
    page.locator('.details-row b').getByRole('button', { name: 'Scout' }),
  ]) {
    await within.last().click();
    await button('Edit').waitFor();
    expect(page.url()).toContain(`#/team/${scout}`);
    await page.goBack();
    await page.getByRole('log').waitFor();
    if ((await page.locator('.chat-title').getAttribute('aria-expanded')) === 'false')
      await page.locator('.chat-title').click();
  }
});

test.each(screens)('the team is accessible on $name', async ({ screen }) => {
  const { page, runtime, scout, vera, max, button, item, goTo } = await openTeam({ screen });
  await runtime.call('agents.update', { id: vera, patch: { status: 'paused' } });
  const check = async (within: string) => {
    await page.locator(within).first().waitFor();
    expect.soft(await seriousProblems(page)).toEqual([]);
    if (screen.hasTouch) expect.soft(await smallTouchTargets(page, within)).toEqual([]);
  };
  await button('Show reports of Scout').click();
  await button('Invited (1)').click();
  await check('.team-nav');
  await button('Add').click();
  await item('Agent').click();
  await check('dialog[open]');
  await button('Cancel').click();
  await goTo(`/${scout}`);
  await check('[aria-label=Identity]');
  await button('Edit').click();
  await page.getByRole('radio', { name: 'Emoji' }).click();
  await runtime.call('agents.update', { id: scout, patch: { instructions: 'Changed.' } });
  await button('Keep mine').waitFor();
  await check('.agent-editor');
  await goTo(`/person/${max}`);
  await page.getByRole('heading', { level: 1, name: 'Max' }).waitFor();
  await check('[aria-label=Identity]');
  for (const dialog of ['Edit', 'Devices and chats']) {
    await page.locator('.title-menu button').click();
    await item(dialog).click();
    await check('dialog[open]');
    await page.keyboard.press('Escape');
    // On a phone, the dialog's entry in the history goes a moment later, and would take the next address along.
    await page.waitForFunction(() => !history.state?.['tamsel-layer']);
  }
  await goTo('/person/new');
  await check('form');
});
