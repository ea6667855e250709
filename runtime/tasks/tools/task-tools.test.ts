import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { SplitFacts } from '../../../common/records/split-facts.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { nextMorning } from '../../../common/time/next-morning.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { addLinkedPc } from '../../calendar/linked-pc.test-support.ts';
import { otherClocks } from '../../org/agent-texts/time-line.ts';

/** Ben has a turn in a chat with Dana. He is not her assistant. */
async function setUp() {
  const company = await danasCompany();
  const { services, ben, chat } = company;
  const chatId = chat([ben]);
  const call = toolsOf(services, ben, { conversationId: chatId });
  const add = async (args: JsonObject) => {
    const { text, isError } = await call('tasks.add', args);
    expect(isError, text).toBe(false);
    return services.tasks.require(JSON.parse(text).taskId);
  };
  return { ...company, chatId, call, add };
}

test('a refused task is not written', async () => {
  const { services, call } = await setUp();
  const before = services.tasks.list();
  for (const [args, refusal] of [
    [{ quest: 'new', minutes: 5 }, 'A quest is a goal and holds no time'],
    [{ at: 'whenever' }, 'I cannot read at "whenever": An ISO time'],
    [{ at: '+3h' }, "My work and my colleagues' start now"],
    [{ at: '+3h', for: 'person' }, 'A time on their list comes from their words'],
    [{ until: '+3h' }, 'until needs a waiting line.'],
    [{ for: 'Ida' }, 'A task I give needs doneWhen'],
    [{ for: 'team' }, 'A task I give needs doneWhen'],
    [{ ask: { type: 'confirm' } }, 'The title holds the question, notes the rest.'],
    [{ notes: 'I order it.', ask: { type: 'confirm' } }, '"I order it." (at least 30 characters)'],
    [{ after: ['9.9.9'] }, 'No quest or to-do "9.9.9" for me.'],
  ] satisfies [JsonObject, string][]) {
    expect((await call('tasks.add', { title: 'Print', ...args })).text).toContain(refusal);
  }
  expect(services.tasks.list()).toEqual(before);
});

test("a time stands on the person's list by their words, and once", async () => {
  const { call, add, say, chatId } = await setUp();
  say(chatId, 'I will call the bank tomorrow 9:00');
  const todo = { for: 'person', at: 'tomorrow 9:00' };
  const { id } = await add({ ...todo, title: 'Call the bank' });
  expect((await call('tasks.add', { ...todo, title: 'call the BANK' })).structured).toMatchObject({
    taskId: id,
    already: true,
  });
  expect((await call('tasks.add', { ...todo, title: 'Find the number' })).text).toMatch(
    /09:00 already stands on "Call the bank"/,
  );
  expect((await call('tasks.update', { id, at: 'tomorrow 10:00' })).text).toMatch(
    /Their words name "tomorrow 9:00" = Tue/,
  );
});

test('a colleague in another time zone means their own clocks, and a whole day is the company’s', async () => {
  const { services, ben, ann, chat, say } = await setUp();
  addLinkedPc(services.db, 'anns', { personId: ann, caps: { zone: 'America/New_York' } });
  expect(otherClocks(services, [ann])).toEqual([
    expect.stringMatching(/^For Ann it is Mon 2 Mar 2026, 04:00 \(America/),
  ]);
  const chatId = chat([ben], { people: [ann] });
  const call = toolsOf(services, ben, { conversationId: chatId });
  const place = (title: string, at: string) => call('tasks.add', { title, for: ann, at });
  say(chatId, 'Remind me tomorrow at 9 to call the bank', { authorId: ann });
  expect((await place('Call the bank', 'tomorrow 9:00')).text).toContain('= Tue 3 Mar 15:00, not Tue 3 Mar 09:00');
  expect(await place('Call the bank', '2026-03-03T09:00-05:00')).toMatchObject({ isError: false });
  const other = chat([ben], { people: [ann] });
  say(other, 'Put the taxes on Friday', { authorId: ann });
  const taxes = { title: 'Taxes', for: ann, at: '2026-03-06' };
  expect(await toolsOf(services, ben, { conversationId: other })('tasks.add', taxes)).toMatchObject({ isError: false });
});

test('one title may stand for two things, and the agent that leaves open which is asked', async () => {
  const { services, mara, chat, say } = await setUp();
  const chatId = chat([mara]);
  say(chatId, 'Remind me of my eye drops at 9:00 and 21:00 tomorrow, and to call both Peters.');
  const call = toolsOf(services, mara, { conversationId: chatId });
  const choice = { type: 'choice', options: ['Oslo', 'Rome'], why: 'I book the flight that you choose, today.' };
  for (const [args, outcome] of [
    [{ title: 'Eye drops', at: 'tomorrow 9:00' }, 'new'],
    [{ title: 'Eye drops', at: 'tomorrow 21:00' }, 'new'],
    [{ title: 'eye drops', at: 'tomorrow 21:00' }, 'already'],
    [{ title: 'Eye drops' }, 'already'],
    [{ title: 'Call Peter', notes: 'Meyer, about the roof' }, 'new'],
    [{ title: 'Call Peter' }, 'already'],
    [{ title: 'Call Peter', notes: 'Huber, about the car' }, /^"Call Peter" stands .* Meyer, about the roof/],
    [{ title: 'Call Peter', at: 'tomorrow 9:00' }, /tasks\.update/],
    [{ title: 'Call Peter Huber', notes: 'About the car' }, 'new'],
    [{ title: 'Where shall we fly to?', ask: choice }, 'new'],
    [{ title: 'Where shall we fly to?', ask: choice }, 'already'],
    [{ title: 'Where shall we fly to?', ask: { ...choice, options: ['Riga', 'Bern'] } }, /its title says which/],
  ] satisfies [JsonObject, string | RegExp][]) {
    const { text, isError } = await call('tasks.add', { for: 'person', ...args });
    const found = isError ? text : JSON.parse(text).already ? 'already' : 'new';
    expect(found, JSON.stringify(args)).toEqual(typeof outcome === 'string' ? outcome : expect.stringMatching(outcome));
  }
});

test('an agent that gives its question another title is told what is still asked', async () => {
  const { services, mara, chat } = await setUp();
  const call = toolsOf(services, mara, { conversationId: chat([mara]) });
  const ask = { type: 'choice', options: ['Oslo', 'Rome'], why: 'I book the flight that you choose, today.' };
  const added = await call('tasks.add', { title: 'Where shall we fly to?', for: 'person', ask });
  const { text } = await call('tasks.update', { id: JSON.parse(added.text).taskId, title: 'Where shall we sail to?' });
  expect(JSON.parse(text).asked).toMatch(/^They are still asked "Where shall we fly to\?"/);
});

test("an agent's own reading of a person's line counts, unless the line plainly names another time", async () => {
  const { services, ben, chat, say } = await setUp();
  for (const [line, at, outcome] of [
    ['Dentist tomorrow at 1pm', '2026-03-03T13:00', undefined],
    ['Gym with Ann tomorrow at 8', '2026-03-03T20:00', 'read'],
    ['Spotkanie w przyszły wtorek o 15:30', '2026-03-10T15:30', 'read'],
    ['明天下午三点开会', '2026-03-03T15:00', 'read'],
    ['Riunione alle 10', '2026-03-03T10:00', 'read'],
    ['Zahnarzt am Freitag', '2026-03-06T10:00', 'read'],
    ['Call Ann an hour before 3pm', '2026-03-02T14:00', 'read'],
    ['Remind me a day before the dentist on Friday at 3pm', '2026-03-05T15:00', 'read'],
    ['School play Friday at 6', '2026-03-05T18:00', /name "Friday at 6" = Fri 6 Mar 06:00, "Friday at 6 pm"/],
    ['Dentist tomorrow at 3pm', '2026-03-03T17:00', /name "tomorrow at 3pm" = Tue 3 Mar 15:00, not Tue 3 Mar 17:00/],
    ['Zahnarzt am Freitag', '2026-03-05T10:00', /name "Freitag"/],
    ['Good morning, please note the dentist', '2026-03-03T15:00', /comes from their words/],
  ] as const) {
    const chatId = chat([ben]);
    say(chatId, line);
    const call = toolsOf(services, ben, { conversationId: chatId });
    const { isError, text, structured, quotes } = await call('tasks.add', {
      title: `${line} ${at}`,
      for: 'person',
      at,
    });
    if (outcome instanceof RegExp) expect([isError, text]).toEqual([true, expect.stringMatching(outcome)]);
    else
      expect([text, structured, quotes]).toEqual([
        expect.stringContaining('"ok":true'),
        outcome ? expect.objectContaining({ theyWrote: [line] }) : expect.not.objectContaining({ theyWrote: [line] }),
        outcome && `[${chatId} #1]`,
      ]);
  }
});

test('"in an hour" counts from when a line was written, however long it was on its way', async () => {
  const { services, call, chatId, say } = await setUp();
  const place = (minutes: number) =>
    call('tasks.add', { title: `Oven ${minutes}`, for: 'person', at: `+${minutes}m` }).then(({ isError }) => !isError);
  say(chatId, 'Remind me of the oven in an hour', { marks: { waitedMs: 40 * minuteMs } });
  expect([await place(60), await place(20)]).toEqual([false, true]);
  say(chatId, 'And of the cake in ten minutes', { marks: { waitedMs: 40 * minuteMs } });
  expect(await place(1)).toBe(true);

  // A clock that was set meanwhile says nothing.
  const waited = (waitedMs: unknown) => say(chatId, 'Hi', { marks: { waitedMs } }).meta.waitedMs;
  expect([-minuteMs, 1000, 400 * dayMs, '9', 2 * minuteMs].map(waited)).toEqual([
    undefined,
    undefined,
    undefined,
    undefined,
    2 * minuteMs,
  ]);
  expect(services.log.problems()).toEqual([]);
});

test("a yes to the agent's question about a time is the person's word for it", async () => {
  const { ben, call, chatId, say } = await setUp();
  const place = () => call('tasks.add', { title: 'Call the bank', for: 'person', at: '2026-03-03T17:00' });
  say(chatId, 'Call with the bank tomorrow at 3pm');
  expect((await place()).isError).toBe(true);
  say(chatId, 'Tomorrow at 5pm?', { authorId: ben });
  say(chatId, 'Yes please');
  expect((await place()).structured).toMatchObject({ ok: true, theyWrote: ['Yes please'] });
});

test('an update without an id is of the task that the prompt shows; what is added stays outside it', async () => {
  const { services, ben, add, chatId } = await setUp();
  const { id } = await add({ title: 'Ask for the colour', waiting: 'Dana: the colour' });
  const split = { parentTaskId: id } as SplitFacts;
  for (const [turn, notes] of [
    [{ conversationId: chatId, taskId: id }, 'Green'],
    [{ split }, 'Blue'],
  ] as const) {
    const call = toolsOf(services, ben, turn);
    expect(await call('tasks.update', { notes: [{ new: notes }] })).toMatchObject({
      isError: false,
      structured: { taskId: id },
    });
    expect(services.tasks.require(id).notes).toContain(notes);
    const added = await call('tasks.add', { title: `Buy ${notes} milk` });
    expect(services.tasks.require(JSON.parse(added.text).taskId).parentId).toBeUndefined();
  }
});

test('a turn that has closed its own to-do adds what follows beside it', async () => {
  const { services, ben, add } = await setUp();
  const { id } = await add({ title: 'Which plumber?' });
  const call = toolsOf(services, ben, { conversationId: id, taskId: id });
  await call('tasks.update', { status: 'done', result: 'Lang' });
  const added = await call('tasks.add', { title: 'Write to Lang' });
  expect(added, added.text).toMatchObject({ isError: false });
  expect(services.tasks.require(JSON.parse(added.text).taskId).parentId).toBeUndefined();
  expect((await call('tasks.add', { title: 'Pay Lang', quest: id })).text).toContain('That quest is closed');
});

test('a note that is set behind the end of a to-do comes back where somebody hears of it', async () => {
  const { services, ben, chatId, add } = await setUp();
  const noteAfter = async (taskId: string) => {
    const { id: runId } = services.runs.start({ agentId: ben, trigger: 'task', taskId });
    const call = toolsOf(services, ben, { taskId, runId });
    await call('tasks.update', { status: 'done', result: 'Sent' });
    const { text } = await call('tasks.remind', { text: 'Did they answer?', at: 'in 3 days' });
    return services.scheduler.get(JSON.parse(text).noteId);
  };
  const quest = await add({ title: 'The market', quest: 'new' });
  const { id } = await add({ title: 'Send the letter', quest: quest.id });
  expect(await noteAfter(id)).toMatchObject({ taskId: quest.id });
  const alone = await noteAfter((await add({ title: 'Write to Lang' })).id);
  expect([alone?.taskId, alone?.conversationId]).toEqual([undefined, chatId]);
});

test('a time that null was to clear is said to stand', async () => {
  const { services, call, now } = await setUp();
  const { id } = services.tasks.create({ title: 'Call Lang', createdBy: humanId, at: now + dayMs });
  const update = async (args: JsonObject) => (await call('tasks.update', { id, ...args })).text;
  expect(await update({ at: null })).toContain('at: null changes nothing; "" clears');
  expect(services.tasks.require(id).at).toBeGreaterThan(now);
  expect(await update({ at: '' })).not.toContain('null');
  expect(services.tasks.require(id).at).toBeUndefined();
});

test('a turn about a colleague’s quest ends all that is in it only by its name', async () => {
  const { services, ben, ida } = await setUp();
  const by = { createdBy: humanId, assigneeKind: 'agent' } as const;
  const { id: quest } = services.tasks.create({ ...by, title: 'The market', assigneeId: ida });
  services.tasks.create({ ...by, title: 'Book a stand', assigneeId: ben, parentId: quest });
  const { id: runId } = services.runs.start({ agentId: ben, trigger: 'schedule', taskId: quest });
  const call = toolsOf(services, ben, { taskId: quest, runId });
  const end = { status: 'done', result: 'They answered' };
  expect((await call('tasks.update', end)).text).toContain(`I name it (id: "${quest}")`);
  expect(services.tasks.require(quest).status).toBe('open');
  expect(await call('tasks.update', { ...end, id: quest })).toMatchObject({ isError: false });
});

test('a wait is on a member, on tasks, or on the outside with a follow-up', async () => {
  const { add, ida, now, zone } = await setUp();
  const first = await add({ title: 'One', waiting: 'Ida: the figures' });
  expect(first.waitingOn).toMatchObject({ on: 'who', who: ida });
  expect((await add({ title: 'The name alone', waiting: 'Ida' })).waitingOn).toMatchObject({ on: 'who', who: ida });
  expect((await add({ title: 'Two', waiting: `${first.id} first` })).waitingOn).toMatchObject({
    on: 'task',
    ids: [first.id],
  });
  expect((await add({ title: 'Three', waiting: 'Vendor: version 7.7.7' })).waitingOn).toMatchObject({
    on: 'outside',
    until: nextMorning(now, zone),
  });
  // Nobody follows up at midnight, nor on a day that may still bring it.
  for (const until of ['today', 'tomorrow', '2026-03-03'])
    expect((await add({ title: until, waiting: 'Vendor: a price', until })).waitingOn).toMatchObject({
      until: nextMorning(now, zone),
    });
});

test('an agent that waits on a person hears once that its wait asks nobody', async () => {
  const { call } = await setUp();
  const said = async (tool: string, args: JsonObject) => {
    const { text } = await call(tool, args);
    return [JSON.parse(text).taskId, /Dana hears nothing of the wait itself/.test(text)];
  };
  const [id, whenAdded] = await said('tasks.add', { title: 'Offer', waiting: 'Dana: the colour' });
  const update = async (waiting: string) => (await said('tasks.update', { id, waiting, until: 'tomorrow' }))[1];
  expect([whenAdded, await update('Dana: the colour'), await update('Dana: the size')]).toEqual([true, false, true]);
  expect((await said('tasks.add', { title: 'Figures', waiting: 'Ida: the figures' }))[1]).toBe(false);
});

test('"Only me" work is neither closed nor given to an agent, and nothing of the call is written', async () => {
  const { services, call, add } = await setUp();
  const quest = await add({ title: 'Health', quest: 'new' });
  const own = services.tasks.create({ title: 'Doctor', private: true, parentId: quest.id, createdBy: humanId });
  for (const args of [
    { id: own.id, status: 'done' },
    { id: own.id, for: 'me' },
    { id: quest.id, status: 'dropped' },
  ]) {
    expect((await call('tasks.update', { ...args, notes: [{ new: 'x' }], result: 'x' })).text).toContain('("Only me")');
    expect(services.tasks.require(args.id).notes).toBe('');
  }
});

test('what came out of work is taken only with its end', async () => {
  const { services, call, add } = await setUp();
  const { id } = await add({ title: 'Print' });
  const update = async (args: JsonObject) => (await call('tasks.update', { id, ...args })).text;
  expect(await update({ title: 'Flyers', result: '200 copies' })).toBe(
    'Nothing was changed: only work that ends takes result. status done or dropped ends it; of open work I keep it in notes.',
  );
  expect(services.tasks.require(id)).toMatchObject({ title: 'Print', status: 'open' });
  expect(await update({ result: ' ', evidence: [], quiet: true })).toContain('"ok":true');
});

test('what shows a result may be named alone', async () => {
  const { services, call, add } = await setUp();
  const path = join(services.paths.workspace, 'offer.md');
  writeFileSync(path, 'Offer');
  const { id } = await add({ title: 'Write the offer' });
  const evidence = ['offer.md', 'https://bank.example/rates', 'Counted twice'];
  const { isError, text } = await call('tasks.update', { id, status: 'completed', result: 'Written', evidence });
  expect(isError, text).toBe(false);
  expect(services.tasks.require(id).result?.evidence).toEqual([
    { kind: 'file', label: 'offer.md', ref: path },
    { kind: 'link', label: evidence[1], ref: evidence[1] },
    { kind: 'note', label: 'Counted twice' },
  ]);
});

test('a late refusal says what was saved', async () => {
  const { services, ann, call, add } = await setUp();
  services.people.save({ id: ann, scopes: { spaces: [] } });
  const { id } = await add({ title: 'Print' });
  expect((await call('tasks.update', { id, notes: [{ new: 'A4' }], for: 'Ann' })).text).toMatch(
    /^Done: changes saved\. Then refused: Ann does not work with me/,
  );
});

test("an agent that passes the person's request on finds it as given, and hears how it ends", async () => {
  const { services, call, add, say, chatId, ben, ida, takeWakes } = await setUp();
  say(chatId, 'Get the flyers printed');
  const { id } = await add({ title: 'Print', for: 'Ida', doneWhen: 'Printed' });
  expect((await call('tasks.list', { given: true })).text).toContain(`- ${id} · Ida · open · Print`);
  await toolsOf(services, ida)('tasks.update', { id, status: 'done', result: '200 copies.' });
  expect(takeWakes(ben, '"Print"')[0]?.note).toContain('which I gave Ida, is done');
  expect((await call('tasks.update', { id, status: 'done', result: 'x' })).text).toContain(
    'is already done by Ida: 200 copies. There',
  );
  expect((await call('tasks.list', { who: 'Ida', done: true })).text).toContain('Print – 200 copies.');
});

test('every wish narrows a list, whichever others stand beside it; what cannot be heeded is refused', async () => {
  const { services, call, add, ida, theo } = await setUp();
  const give = (title: string, to: string) => add({ title, for: to, doneWhen: 'It is there' });
  await give('Print the flyers', 'Ida');
  await give('Print the menu', 'Theo');
  const { id } = await give('Fold the flyers', 'Ida');
  services.tasks.create({ title: 'Print for Dana', createdBy: humanId, assigneeKind: 'agent', assigneeId: ida });
  for (const [title, holder] of [
    ['Paint the flyers', ida],
    ['Paint the door', theo],
  ] as const)
    services.tasks.finish((await give(title, holder)).id, { status: 'done', summary: 'Done' }, holder);
  for (const [wishes, found] of [
    [{ given: true }, 'Fold the flyers, Print the flyers, Print the menu'],
    [{ given: true, who: 'me' }, 'Fold the flyers, Print the flyers, Print the menu'],
    [{ given: true, who: 'Ida' }, 'Fold the flyers, Print the flyers'],
    [{ given: true, who: 'Ida', search: 'print' }, 'Print the flyers'],
    [{ given: true, done: true }, 'Paint the door, Paint the flyers'],
    [{ given: true, done: true, search: 'door' }, 'Paint the door'],
    [{ done: true, who: 'Ida' }, 'Paint the flyers'],
    [{ search: 'print', who: 'Ida' }, 'Print for Dana, Print the flyers'],
  ] satisfies [JsonObject, string][]) {
    const { text } = await call('tasks.list', wishes);
    const titles = text
      .match(/(Print|Fold|Paint) (the|for) \w+/g)
      ?.sort()
      .join(', ');
    expect(titles, JSON.stringify(wishes)).toBe(found);
  }
  expect((await call('tasks.list', { id, who: 'all', done: true })).text).toMatch(/^## /);
  expect((await call('tasks.list', { id, skip: 5 })).text).toContain(
    'With id I leave out skip: it shows that one task.',
  );
});

test('an effort goes with work that a colleague gets, and the answer says so where nobody gets any', async () => {
  const { call } = await setUp();
  const { taskId } = JSON.parse((await call('tasks.add', { title: 'Paint the door', effort: 'high' })).text);
  const update = async (args: JsonObject) =>
    JSON.parse((await call('tasks.update', { id: taskId, effort: 'high', ...args })).text);
  expect(await update({ title: 'Paint both doors' })).toMatchObject({ ok: true, effort: /^Not set/ });
  const given = await update({ for: 'Ida', doneWhen: 'It is blue' });
  expect([given.ok, given.effort]).toEqual([true, undefined]);
});

test("the person's to-dos are listed with their times", async () => {
  const { services, call } = await setUp();
  const at = Date.parse('2027-01-13T09:00:00Z');
  services.tasks.create({ title: 'Pay the paper', createdBy: humanId, assigneeKind: 'human', at });
  expect((await call('tasks.list', { who: 'person' })).text).toMatch(/ · open · at Wed 13 Jan.* · Pay the paper · /);
});

test('points are handed over one by one, and the card shows the quest', async () => {
  const { services, call } = await setUp();
  const plan = ['me', 'Ida', 'Nobody'].map((owner) => ({ text: `Step of ${owner}`, done: false, for: owner }));
  const { taskId, notHandedOver } = JSON.parse((await call('tasks.add', { title: 'Fair', plan })).text);
  expect(notHandedOver).toEqual([expect.stringMatching(/^p3: Nobody is called/)]);
  const { steps } = services.tasks.requireView(taskId);
  expect(steps).toMatchObject([{ title: 'Step of Ida' }]);
  expect((await call('tasks.list', { id: steps[0]?.id })).text).toMatch(
    /^## To-do.*Its quest now:.*No next note\.\nThread of its quest/s,
  );
  expect((await call('tasks.list', { who: 'all' })).text).toContain(`- Fair · ${taskId}`);
  expect((await call('tasks.list', { search: 'fair', who: 'Theo' })).text).toBe('No open work fits these words.');
});

test('points that say the same are two: each goes to whom it names, and which is ticked is asked', async () => {
  const { services, call } = await setUp();
  const plan = ['Ida', 'Theo'].map((owner) => ({ text: 'Read it', for: owner }));
  const { taskId: id } = JSON.parse((await call('tasks.add', { title: 'Contract', plan })).text);
  const holders = () =>
    services.tasks.requireView(id).steps.map(({ assigneeId = '' }) => services.agents.get(assigneeId)?.name);
  expect(holders()).toEqual(['Ida', 'Theo']);
  const { text } = await call('tasks.update', { id, plan: [{ text: 'Read it', done: true }] });
  expect(text).toContain(
    '2 points say "Read it": name the one by its id. Nothing was written. The points now:\np1: Read it',
  );
  const two = [1, 2].map(() => ({ text: 'Sign it' }));
  await call('tasks.update', { id, plan: two });
  await call('tasks.update', { id, plan: two });
  expect(services.tasks.require(id).ledger.plan).toEqual(['Read it', 'Read it', 'Sign it', 'Sign it']);
});

test('a note is listed and cancelled by its owner and their managers alone', async () => {
  const { services, call, mara, theo } = await setUp();
  const { noteId, next } = JSON.parse(
    (await call('tasks.remind', { text: 'Look', repeat: { times: ['09:00'] } })).text,
  );
  expect(next).toHaveLength(3);
  const [manager, stranger] = [toolsOf(services, mara), toolsOf(services, theo)];
  expect((await stranger('tasks.remind', { list: true })).text).toBe('No notes or posts that still run.');
  expect((await stranger('tasks.remind', { cancel: noteId })).isError).toBe(true);
  expect((await manager('tasks.remind', { list: true })).text).toContain('of Ben · Look');
  const moved = { cancel: noteId, text: 'Look', at: 'tomorrow 9:00' };
  expect((await manager('tasks.remind', moved)).text).toContain(
    'With cancel I leave out text, at: it sets nothing new.',
  );
  expect((await manager('tasks.remind', { cancel: noteId })).structured).toEqual({ ok: true, cancelled: noteId });
});

test('work is found by its id, its title or both as agents read them, and never by a guess', async () => {
  const { services, call, add } = await setUp();
  const { id } = await add({ title: 'Draft the letter to the market office' });
  const titles = ['draft the letter to the market office', '"Draft the letter to…"', `"Draft the letter…" (${id})`];
  for (const [n, said] of titles.entries()) {
    expect(await call('tasks.update', { id: said, doneWhen: `${n}` })).toMatchObject({ isError: false });
    expect(services.tasks.require(id).doneWhen).toBe(`${n}`);
  }
  expect((await call('tasks.update', { id: `Release ${id}`, doneWhen: 'x' })).text).toContain('No quest or to-do');
  await add({ title: 'Draft the letter to the bank' });
  expect((await call('tasks.update', { id: 'Draft the letter…', doneWhen: 'x' })).text).toMatch(
    /fits .*: name one by id/,
  );
  expect((await call('tasks.update', { id: 'Draft', doneWhen: 'x' })).text).toContain(
    'No quest or to-do "Draft" for me.',
  );
});
