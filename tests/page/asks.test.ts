import { expect, test } from 'vitest';
import { gate } from '../../fakes/model-server/steps.ts';
import { colleagueToken } from '../support/colleague.ts';
import { stepByStep } from '../support/step-by-step.ts';
import { seriousProblems } from './accessibility.ts';
import { newProfile, openPage, phoneScreen, signInAddress } from './browser.ts';
import { ChatPage, launchSetUpRuntime } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';
import { fence, openScriptedChat, uiFences } from './scripted-chat.ts';

const sample = (name: string) => `${process.cwd()}/runtime/media/samples/${name}`;
const choice = { type: 'choice', question: 'Which hall shall I book?', options: ['Foundry', 'Dock'], todo: false };
const why = 'The hall asks for it, and I book with what you say.';

test('files, a recording and a password reach the agent, the password only as a handle', async () => {
  const { page, chat, runtime, agentWrites, told } = await openScriptedChat();
  await agentWrites(
    uiFences(
      { type: 'upload', label: 'Receipts', accept: ['pdf', 'image/*'] },
      { type: 'record', mode: 'audio', script: 'Hello' },
      { type: 'form', fields: [{ label: 'User' }, { label: 'Password', kind: 'secret', required: true }] },
    ),
  );
  const ask = (name: string) => page.getByRole('region', { name, exact: true });
  const send = (name: string) => ask(name).getByRole('button', { name: 'Send' }).click();
  await ask('upload').locator('input').setInputFiles(['letter.pdf', 'picture.png', 'sound.mp3'].map(sample));
  await page.getByText('Only pdf, image/*').waitFor();
  await ask('upload').getByRole('button', { name: 'Remove picture.png' }).click();
  await page.getByLabel('User').fill('ann');
  await page.getByLabel('Password').fill('hunter2-hunter2');
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain('hunter2');

  await page.reload();
  await send('upload');
  await expect.poll(told).toContain('Uploaded letter.pdf');
  const choosing = page.waitForEvent('filechooser');
  await ask('record').getByRole('button', { name: 'Choose file' }).click();
  await (await choosing).setFiles(sample('sound.mp3'));
  await send('record');
  await expect.poll(told).toContain('sound.mp3');
  await page.getByLabel('Password').fill('hunter2-hunter2');
  await send('form');
  await expect.poll(told).toMatch(/User: ann\s+Password: secret:\/\//);
  expect(told() + (await page.content())).not.toContain('hunter2');
  expect(await chat.texts('.human')).not.toContainEqual(expect.stringContaining('secret://'));
  expect(JSON.stringify(await runtime.call('secrets.list'))).toContain('Password');
});

test('a timer is put off and finished, and an answer given elsewhere closes the ask here', async () => {
  const { page, runtime, profile, button, agentWrites, told } = await openScriptedChat();
  await agentWrites(uiFences({ type: 'timer', label: 'Tea', duration: '90m' }, choice));
  await button('Snooze').click();
  await page.getByRole('menuitem', { name: 'In 1 hour' }).click();
  await page.getByText(/^Snoozed until /).waitFor();

  // It is no to-do, and waits for the person all the same.
  const other = await openPage(runtime, { route: '/tasks', profile });
  await other.getByRole('region', { name: 'Needs you' }).getByText(choice.question).click();
  await other.getByRole('button', { name: 'Dock' }).click();
  await other.locator('.ask-frame').getByRole('button', { name: 'Done' }).click();
  await expect.poll(() => page.locator('.ask-receipt').allTextContents()).toEqual(['Done', 'Dock']);
  await expect.poll(told).toMatch(/Which hall.*Dock/s);
});

test('of two answers that were given on PCs apart, the page shows the one that stands', async () => {
  const { page, runtime, chat, profile, button, agentWrites } = await openScriptedChat();
  const link = await FaultyLink.into(profile);
  await page.reload();
  await chat.loaded();
  await agentWrites(uiFences({ ...choice, todo: true }));
  await button('Dock').click();
  const receipt = () => page.locator('.ask-receipt').allTextContents();
  await expect.poll(receipt).toEqual(['Dock']);
  const done = async () => (await runtime.call('tasks.list', { status: ['done'] }))[0];
  await expect.poll(done).toBeDefined();
  // As the other PC's answer comes in.
  const summary = 'Foundry';
  link.answer = ({ method }) => (method === 'blocks.state' ? { state: { answered: true, summary } } : undefined);
  const task = await done();
  link.push('task.upserted', { ...task, rev: (task?.rev ?? 0) + 1, result: { ...task?.result, summary } });
  await expect.poll(receipt).toEqual(['Foundry']);
});

test('an option that is typed answers the question, until its line is deleted', async () => {
  const { page, chat, runtime, chatId, button, agentWrites } = await openScriptedChat();
  await agentWrites(uiFences(choice));
  await button('Dock').waitFor();
  await chat.send('Dock');
  await expect.poll(() => page.locator('.ask-receipt').allTextContents()).toEqual(['Dock']);
  const lines = await runtime.call('messages.list', { conversationId: chatId });
  await runtime.call('messages.delete', { id: lines.findLast(({ body }) => body === 'Dock')!.id });
  await button('Dock').waitFor();
});

test('an answer that is begun in the chat goes on under "Needs you", and back', async () => {
  const { page, chatId, chat, agentWrites } = await openScriptedChat();
  const fields = [{ label: 'Seats' }, { label: 'Town' }];
  await agentWrites(uiFences({ type: 'form', title: 'Book a hall', fields, todo: true }));
  await page.getByLabel('Seats').pressSequentially('40');
  await page.evaluate(() => location.assign('#/tasks'));
  await page.getByRole('region', { name: 'Needs you' }).getByText('Book a hall').click();
  await expect.poll(() => page.getByLabel('Seats').inputValue()).toBe('40');
  await page.getByLabel('Town').pressSequentially('Ulm');
  await page.evaluate((to) => location.assign(`#/chat/${to}`), chatId);
  await page.reload();
  await chat.loaded();
  await expect.poll(() => page.getByLabel('Town').inputValue()).toBe('Ulm');
  expect(await page.getByLabel('Seats').inputValue()).toBe('40');
});

test.each(['chat', 'to-do'])(
  'who writes an answer in the %s gets it back when another device is first',
  async (place) => {
    const { page, runtime, chatId, agentWrites } = await openScriptedChat();
    await agentWrites(uiFences({ type: 'form', title: 'Book a hall', fields: [{ label: 'Town' }], todo: true }));
    const other = await openPage(runtime, { route: `/chat/${chatId}`, profile: await newProfile() });
    if (place === 'to-do') {
      const [todo] = await runtime.call('tasks.list', { search: 'Book a hall' });
      await page.evaluate((id) => location.assign(`#/tasks/${id}`), todo!.id);
    }
    await page.getByLabel('Town').fill('Ulm, by the river');
    await other.getByLabel('Town').fill('Bonn');
    await other.getByRole('button', { name: 'Send' }).first().click();
    await page.getByText(/^Answered elsewhere, while you were writing.*Ulm, by the river/).waitFor();
    expect(await other.getByText('Answered elsewhere').count()).toBe(0);
  },
);

test('what is finished stays the same element, with its focus, while the answer streams and ends', async () => {
  const { page, chat, model, say, answers } = await openScriptedChat();
  const [more, end] = [gate(), gate()];
  const start = `Look.\n\n${fence('js', 'code')}${uiFences({ type: 'table', rows: [['a']] }, { type: 'form', fields: ['Seats'] })}`;
  model.reply([`${start}And `, more, 'then more. ', end, 'The end.']);
  await say('Go on.');
  await page.getByLabel('Seats').pressSequentially('1');
  const finished = await page.locator('.agent :is(.code-view, table, input)').elementHandles();
  more.open();
  await chat.log.getByText('then more.').waitFor();
  await page.keyboard.type('2');
  await say('Meanwhile.', { silent: true });
  end.open();
  await expect.poll(async () => (await answers()).find(({ body }) => body.endsWith('The end.'))?.state).toBe('final');
  await chat.log.getByText('The end.').waitFor();
  await page.keyboard.type('3');
  expect(await Promise.all(finished.map((part) => part.evaluate(({ isConnected }) => isConnected)))).toEqual([
    true,
    true,
    true,
  ]);
  expect(await page.getByLabel('Seats').inputValue()).toBe('123');
});

test('pictures, sound and film of the PC show and play; what cannot says so and can be saved', async () => {
  const { page, chat, runtime, profile, button, agentWrites } = await openScriptedChat();
  const media = (name: string, kind?: string) => ({ type: 'media', src: sample(name), kind });
  await agentWrites(
    uiFences(
      media('picture.png'),
      media('sound.mp3'),
      media('film.webm'),
      media('letter.pdf', 'video'),
      media('no.png'),
    ),
  );
  await chat.log.locator('.media-figure img').evaluate((image: HTMLImageElement) => image.decode());
  for (const player of ['audio', 'video'])
    await chat.log
      .locator(player)
      .first()
      .evaluate((element: HTMLMediaElement) => element.play());
  await page.getByText("This video can't be played here. Download it and open it with another app.").waitFor();
  await page.getByText('no.png could not be opened.').waitFor();
  const [download] = await Promise.all([page.waitForEvent('download'), button('Download').click()]);
  expect(download.suggestedFilename()).toBe('letter.pdf');
  expect(await seriousProblems(page)).toEqual([]);

  // Only the desktop app makes playable copies, so the link tells of one.
  const stored = async (name: string) => (await runtime.call('files.uploadPath', { path: sample(name) })).id;
  const copy = { fileId: await stored('letter.pdf'), kind: 'video', previewFileId: await stored('film.mp4') };
  (await FaultyLink.into(profile)).answer = ({ method }) => (method === 'media.list' ? [copy] : undefined);
  await page.reload();
  await chat.log.locator(`video[src*="${copy.previewFileId}"]`).waitFor();
});

test('a member sees what the agent wrote, and is offered no answer that would be refused', async () => {
  const { runtime, agentId, model } = await openScriptedChat();
  const { id: personId } = await runtime.call('people.save', { name: 'Max' });
  const { id } = await runtime.call('chats.create', { title: 'Us', agentIds: [agentId], people: [personId] });
  model.reply(uiFences(choice, { type: 'media', src: sample('picture.png') }) + fence('app', '<p>Hi</p>'));
  await runtime.call('messages.send', { conversationId: id, body: 'Go on.', mentions: [agentId] });
  const page = await (await newProfile()).newPage();
  await page.goto(signInAddress({ url: runtime.url, token: colleagueToken(runtime, personId) }, `/chat/${id}`));
  await page.getByText('Mini-apps run only for the owner of the organisation.').waitFor();
  expect(await page.getByRole('button', { name: 'Dock' }).isDisabled()).toBe(true);
  await page.getByText('picture.png could not be opened.').waitFor();
  expect(await page.getByRole('button', { name: 'Try again' }).count()).toBe(0);
});

test('a member answers in the chat what they are asked there, and sees what was answered', async () => {
  const runtime = await launchSetUpRuntime();
  const { id: personId } = await runtime.call('people.save', { name: 'Max', scopes: { spaces: 'all' } });
  const { id: mara } = await runtime.call('agents.create', { name: 'Mara' });
  const { id } = await runtime.call('chats.create', { title: 'Fair', agentIds: [mara], people: [personId] });
  const page = await (await newProfile()).newPage();
  await page.goto(signInAddress({ url: runtime.url, token: colleagueToken(runtime, personId) }, `/chat/${id}`));
  const chat = new ChatPage(page);
  await chat.loaded();
  const seats = {
    type: 'form',
    todo: true,
    title: 'The seats you need',
    why,
    fields: [{ name: 'seats', label: 'Seats' }],
  };
  await chat.send([choice, seats].map((block) => `[[ui:${JSON.stringify(block)}]]`).join('\n'));
  await page.getByRole('button', { name: 'Dock', exact: true }).click();
  await page.getByRole('textbox', { name: 'Seats' }).fill('40');
  await page.getByRole('button', { name: 'Send', exact: true }).first().click();
  const receipts = () => page.locator('.ask-receipt').allTextContents();
  await expect.poll(receipts).toEqual(['Dock', 'Seats: 40']);
  await page.reload();
  await expect.poll(receipts).toEqual(['Dock', 'Seats: 40']);
  const said = (await runtime.call('messages.list', { conversationId: id })).filter(({ meta }) => meta.answer);
  expect(said.map(({ authorId, body }) => [authorId, body])).toEqual([
    [personId, 'Dock'],
    [personId, 'Seats: 40'],
  ]);
});

test('picks, notes and dropped files are sent; an ask that is put again folds, and the strip answers it', async () => {
  const { page, runtime, chatId, chat, button, agentWrites, told, runs } = await openScriptedChat();
  const hall = {
    ...choice,
    id: 'The hall',
    why: 'Both are free, and I book the one you pick.',
    todo: true,
    important: true,
  };
  await agentWrites(
    uiFences(
      { type: 'choice', question: 'Food?', options: ['Soup', 'Cake'], multi: true, allowOther: true },
      { type: 'review', src: '/tmp/plan.txt' },
      { type: 'upload', multiple: false },
      hall,
      { type: 'choice', question: 'Drink?', options: ['Juice', 'Wine'], allowOther: true },
    ),
  );
  await page.getByRole('checkbox', { name: 'Cake' }).click();
  await page.getByLabel('Other').first().fill('Tea');
  await page.getByLabel('Other').first().press('Enter');
  await expect.poll(told).toContain('Cake, Tea');
  // The hall's to-do has a notice of its own, which would stand over the question.
  expect(await page.locator('[data-notice^=toast]').count()).toBe(0);
  await button('Needs changes').click();
  await page.getByLabel('Note').fill('Shorter');
  await button('Back').click();
  expect(await page.getByLabel('Note').inputValue()).toBe('Shorter');
  await button('Needs changes').click();
  await button('Needs changes').click();
  await expect.poll(told).toMatch(/Needs changes\s+Shorter/);
  const dataTransfer = await page.evaluateHandle(() => {
    const dropped = new DataTransfer();
    for (const name of ['one.txt', 'two.txt']) dropped.items.add(new File([name], name));
    return dropped;
  });
  await page.locator('.drop-zone').dispatchEvent('drop', { dataTransfer });
  await button('Send').first().click();
  await expect.poll(told).toMatch(/Uploaded one.txt$/m);

  await expect.poll(async () => (await runs()).every(({ status }) => status === 'done')).toBe(true);
  await agentWrites(uiFences({ ...hall, question: 'Which hall, then?' }));
  await button('Updated below').waitFor();
  await page.getByRole('region', { name: 'Important question' }).getByTitle('Reply "Dock"').click();
  await expect.poll(() => chat.field.inputValue()).toBe('Dock');
  await chat.field.press('Enter');
  await expect.poll(() => page.locator('.ask-receipt').last().textContent()).toBe('Dock');
  const lines = await runtime.call('messages.list', { conversationId: chatId });
  await runtime.call('messages.delete', { id: lines.findLast(({ body }) => body.startsWith('```ui'))!.id });
  await button('Updated below').waitFor({ state: 'detached' });

  await page.getByLabel('Other').fill('No sugar');
  await button('Juice').click();
  const unsent = page.locator('[data-notice^=toast]', { hasText: 'Sent without what you had typed' });
  await unsent.getByText('No sugar').waitFor();
});

test('a question can be answered, however long its message is', async () => {
  const { page, button, agentWrites } = await openScriptedChat();
  const paragraphs = Array.from({ length: 120 }, (_, n) => `Paragraph ${n}`).join('\n\n');
  await agentWrites(`${paragraphs}\n\n${uiFences({ ...choice, id: 'hall' })}`);
  await button('Dock').waitFor();
  const isCutOff = (answer: Element) => {
    const { bottom } = answer.getBoundingClientRect();
    const around = [...document.querySelectorAll('.message-scroller *')].filter((one) => one.contains(answer));
    const cuts = (one: Element) => getComputedStyle(one).overflowY !== 'visible';
    return around.some((one) => one !== answer && cuts(one) && one.getBoundingClientRect().bottom < bottom);
  };
  expect(await button('Dock').evaluate(isCutOff)).toBe(false);
  await button('Dock').click();
  await expect.poll(() => page.locator('.ask-receipt').allTextContents()).toEqual(['Dock']);
});

test('words in the chat leave a half-filled form as it is, from whatever device and over a new link', async () => {
  const { runtime, chatId, agentId, chat, agentWrites } = await openScriptedChat();
  const profile = await newProfile(phoneScreen);
  const line = await FaultyLink.into(profile);
  const phone = new ChatPage(await openPage(runtime, { route: `/chat/${chatId}`, profile }));
  await phone.loaded();
  const form = (label: string) => ({ type: 'form', title: `The ${label}`, fields: [{ label }], todo: true });
  const open = async () => (await runtime.call('todos.list')).map(({ title }) => title);

  await agentWrites(uiFences(form('Seats')));
  await phone.page.getByRole('textbox', { name: 'Seats' }).fill('14');
  await expect.poll(() => line.answered).toContain('todos.typed');
  await chat.send('One moment, I ask Anna');
  await expect.poll(() => chat.settled()).toContain('One moment, I ask Anna');
  expect(await open()).toEqual(['The Seats']);

  await agentWrites(uiFences(form('Day')));
  await phone.page.getByRole('textbox', { name: 'Day' }).waitFor();
  await line.cut();
  await phone.page.getByRole('textbox', { name: 'Day' }).fill('Monday');
  await phone.field.fill('Ben knows the day');
  await phone.page.getByTitle('Send', { exact: true }).tap();
  await expect.poll(() => phone.texts('.waiting')).toEqual(['Ben knows the day']);
  await phone.page.reload();
  line.mend();
  await expect.poll(() => chat.settled()).toContain('Ben knows the day');
  expect(new Set(await open())).toEqual(new Set(['The Seats', 'The Day']));
  expect(await phone.page.getByRole('textbox', { name: 'Seats' }).inputValue()).toBe('14');
  expect(await phone.page.getByRole('textbox', { name: 'Day' }).inputValue()).toBe('Monday');

  await phone.page.getByRole('region', { name: 'The Day' }).getByRole('button', { name: 'Send' }).tap();
  await expect.poll(open).toEqual(['The Seats']);
  const [asked] = (await runtime.call('todos.list')).map(({ messageId }) => messageId);
  await runtime.call('messages.send', { conversationId: chatId, body: '15', replyTo: asked, mentions: [agentId] });
  await expect.poll(open).toEqual([]);

  const options = ['Red', 'Blue'];
  await agentWrites(uiFences({ type: 'choice', question: 'Which colour?', options, allowOther: true, todo: true }));
  const told = () => line.answered.filter((method) => method === 'todos.typed').length;
  const before = told();
  await phone.page.getByRole('textbox', { name: 'Other' }).fill('Te');
  await expect.poll(told).toBeGreaterThan(before);
  await chat.send('I look at the samples');
  await expect.poll(() => chat.settled()).toContain('I look at the samples');
  expect(await open()).toHaveLength(1);
  expect(await phone.page.getByRole('textbox', { name: 'Other' }).inputValue()).toBe('Te');
});

test('a yes that is taken back opens the question again, and its agent reads so before its next step', async () => {
  const { page, runtime, model, button, agentWrites, told } = await openScriptedChat();
  await agentWrites(uiFences({ type: 'approve', title: 'Book the train?', todo: true }));
  await page.getByRole('region', { name: 'Book the train?' }).waitFor();
  const turn = stepByStep(model);
  await button('Yes').click();
  await turn.started;
  await page.locator('.ask-receipt').waitFor();
  const [todo] = await runtime.call('tasks.list', { status: ['done'] });
  await runtime.call('tasks.undo', { id: todo!.id });
  await button('Yes').waitFor();
  expect(await turn.use('files.write', { path: 'booked.txt', content: 'Booked' })).toContain('Not run');
  expect(told()).toContain('took back the answer to my question "Book the train?"');
  turn.end();
});
