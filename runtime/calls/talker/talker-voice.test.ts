import { expect, onTestFinished, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { Run } from '../../../common/records/run.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { settled } from '../../../tests/support/test-turns.ts';
import { AgentStore } from '../../org/agents/agent-store.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { joinNoteLine } from '../log/join-note.ts';
import { sayFirst } from '../ring/rings.ts';
import { spokenCall } from './talker.test-support.ts';
import { TalkerVoice } from './talker-voice.ts';

test('an answer is heard while it is written, and what needs work goes to the agent, whose answer the voice knows', async () => {
  const { hear, asked, atWork, lines, read, mara } = await spokenCall();
  await hear('When do we meet, and is the offer out?');
  const question = await asked();
  question.onEvent({ type: 'text', delta: 'At nine, as always. Let me l' });
  expect(lines().at(-1)).toBe('Mara: At nine, as always. (streaming)');
  await question.end('At nine, as always. Let me look. <main now>Is the offer out?</main>');
  await read('At nine');
  expect(lines().at(-1)).toBe('Mara: At nine, as always. Let me look.');

  const work = await atWork(mara);
  expect(work.text).toMatch(/Dana: "When do we meet.*\n.*My voice's read: Is the offer out\? – now\./);
  await work.end('It went out at noon.');
  await hear('Great.');
  expect((await asked()).text).toMatch(
    /\(Mara\) said this aloud.*"It went out at noon\.".*\nIt is Mon 2 Mar.*Dana said: "Great\."$/s,
  );
});

test('the voice knows what is typed meanwhile, and the work how much of its own answer was heard', async () => {
  const { services, hear, asked, atWork, read, say, chatId, callId, mara } = await spokenCall();
  say(chatId, 'From Lind, please.');
  await (await atWork(mara)).end('Ordered. It costs three hundred euros, and the account number is new.');
  const shown = () => services.calls.live.hub.get(callId)?.state.caption.map(({ text }) => text);
  await read('Ordered', 20);
  expect(shown()).toEqual(['Ordered. It costs three…']);
  for (const [line, heardChars] of [['It comes today.'], ['By van.', 0]] as const) {
    say(chatId, line, { authorId: mara });
    await read(line, heardChars);
  }
  expect(shown()).toEqual(['Ordered. It costs three…', 'It comes today.', 'By van.']);
  await hear('When?');
  const question = await asked();
  expect(question.text).toContain('Dana typed this in the chat, where our own work answers it: "From Lind, please."');
  await question.end('I look. <main now>When does it come?</main>');
  expect((await atWork(mara)).text).toMatch(/My voice \(12 words – Dana heard up to '…Ordered\. It costs three'\)/);
});

test('a colleague who comes in hears nothing of what the voice knew for the owner alone', async () => {
  const { services, hear, asked, say, next, chat, chatId, callId, mara, ann } = await spokenCall((company) => {
    company.services.tasks.create({ title: 'Find a ring for Ann', assigneeId: company.mara, createdBy: humanId });
    return [company.mara];
  });
  await hear('What are you on?');
  const before = await asked();
  expect(before.system.stable).toContain('Find a ring for Ann');
  await before.end('The ring for Ann.');
  services.calls.live.hub.silence(services.calls.live.hub.need(callId));
  say(chat([mara]), 'Order the ring, please.');
  await (await next()).end('The ring for Ann is ordered.');

  services.clock.advance(1);
  services.chats.setMembers(chatId, { add: [ann] }, humanId);
  await hear('Ann is here now.');
  const { system, text } = await asked();
  expect(system.stable + text).not.toMatch(/\bring\b/);
});

test('all that the voice passes on in one answer reaches the work', async () => {
  const { hear, asked, atWork, mara } = await spokenCall();
  await hear('Is the offer out? And order paper.');
  await (await asked()).end('I look. <main now>Is the offer out?</main><main next>Order paper.</main>');
  expect((await atWork(mara)).text).toContain("My voice's read: Is the offer out? Order paper. – now.");
});

test.each(['idle', 'at work'])(
  'so does what an agent that is %s passes on each time it speaks in the answer',
  async (state) => {
    const { hear, asked, atWork, say, chatId, steered, ben } = await spokenCall(({ mara, ben }) => [mara, ben]);
    if (state === 'at work') {
      say(chatId, 'Ben, write the offer', { mentions: [ben] });
      await atWork(ben);
    }
    await hear('Ben, is the offer out? And order paper.');
    const order = (text: string) => `<main next>${text}</main>`;
    await (await asked()).end(
      `<as name="Ben">I look. ${order('Offer?')}<as name="Mara">Fine.<as name="Ben">And ${order('Paper.')}`,
    );
    await settled();
    const told = state === 'idle' ? (await atWork(ben)).text : steered.join();
    expect([told.match(/Offer\?/g), told.match(/Paper\./g)]).toEqual([['Offer?'], ['Paper.']]);
  },
);

test('of two agents with one name, the voice speaks for the one who is meant, and passes work on to it', async () => {
  const { hear, asked, atWork, theo } = await spokenCall(({ services, mara, ben, theo }) => {
    new AgentStore(services.db).save({ ...services.agents.require(theo), name: 'Ben' });
    return [mara, ben, theo];
  });
  await hear('Ask the Ben who writes the texts for the slogan.');
  const question = await asked();
  const names = question.system.stable.match(/Ben \([\d.]+\)/g);
  expect(new Set(names)).toHaveLength(2);
  await question.end(`<as name="Ben (${theo})">I look. <main now>Find the slogan.</main>`);
  expect((await atWork(theo)).text).toContain('Find the slogan.');
});

test.each([
  ['still writes', 'At nine in the big room, as', undefined],
  ['has written it', '', 'At nine in the big room, as always.'],
])(
  'what nobody heard of an answer stands nowhere, when the person speaks over it while the model %s',
  async (_, delta, whole) => {
    const { services, hear, asked, read, lines, chatId, callId } = await spokenCall();
    await hear('When do we meet?');
    const question = await asked();
    question.onEvent({ type: 'text', delta });
    if (whole) await question.end(whole);
    await read('At nine', 9);
    expect(question.signal.aborted).toBe(!whole);
    const { calls, chats } = services;
    const copies = () => [
      lines(),
      calls.log.record(chatId, callId)?.lines.map(({ text }) => text),
      calls.live.hub.get(callId)?.lines.map(({ text }) => text),
      calls.live.hub.get(callId)?.state.caption.map(({ text }) => text),
    ];
    expect(JSON.stringify(copies()).match(/At nine in…/g)).toHaveLength(4);
    expect(JSON.stringify(copies())).not.toContain('room');
    expect(chats.search('room')).toEqual([]);

    await hear('No, ten.', true);
    expect((await asked()).text).toMatch(/heard only this of it: "At nine in"\..*\s+Dana said: .*"No, ten\."$/);
  },
);

test('of an answer that the person never heard, nothing stays', async () => {
  const { hear, asked, read, lines } = await spokenCall();
  await hear('When do we meet?');
  await (await asked()).end('At nine.');
  await read('At nine', 0);
  await hear('And where?');
  expect(lines()).toEqual(['Dana: When do we meet?', 'Dana: And where?']);
  expect((await asked()).text).toContain('nothing of it reached them');
});

test('an answer is shown while it is read, and one that no device has read counts as heard by nobody', async () => {
  const { services, hear, asked, hangUp, chatId, callId, mara } = await spokenCall();
  await hear('When do we meet?');
  await (await asked()).end('At nine, as always, in the big room.');
  const { id: messageId } = services.chats.messages(chatId).at(-1)!;
  await callMethod(services, 'calls.reading', { callId, messageId, on: true });
  const caption = () => services.calls.live.hub.get(callId)?.state.caption.at(-1);
  const text = 'At nine, as always, in the big room.';
  expect(caption()).toMatchObject({ from: `voice:${mara}`, text, partial: true, heardChars: 2 });
  await callMethod(services, 'calls.reading', { callId, messageId, on: false });
  expect([caption()?.text, caption()?.partial]).toEqual([text, undefined]);

  await hear('And who comes?');
  await (await asked()).end('Ben and Ida.');
  await hangUp();
  expect(services.chats.messages(chatId).findLast(({ body }) => body === 'Ben and Ida.')?.meta.call).toMatchObject({
    unheard: true,
  });
  expect((await asked()).text).toMatch(
    /heard all\): "At nine.*nobody heard it, it only stands in the chat\): "Ben and Ida\."/s,
  );
});

test('an answer counts as heard when the phone beside the window reads it', async () => {
  const { services, hear, asked, chatId, callId } = await spokenCall();
  await callMethod(services, 'calls.start', { conversationId: chatId, callId, join: true }, callers.phone);
  await hear('When do we meet?');
  await (await asked()).end('At nine.');
  const { id: messageId } = services.chats.messages(chatId).findLast(({ body }) => body === 'At nine.')!;
  for (const on of [true, false]) await callMethod(services, 'calls.reading', { callId, messageId, on }, callers.phone);
  expect(services.chats.message(messageId)?.meta.call).toMatchObject({ spoken: true });
});

test('each agent that is asked answers in a line of its own, and is in the call then', async () => {
  const { services, hear, asked, atWork, attempts, lines, chatId, callId, ida } = await spokenCall(
    ({ mara, ben, ida }) => [mara, ben, ida],
  );
  await hear('Ben and Ida, is that fine?');
  const question = await asked();
  question.onEvent({ type: 'text', delta: '<as name="Ben">Fine. <as name="Ida">Not for me, the' });
  expect(lines().slice(1)).toEqual(['Ben: Fine.', 'Ida: Not for me, (streaming)']);
  await question.end('<as name="Ben">Fine. <as name="Ida">Not for me, the date is off. <main next>Find a date</main>');
  const work = await atWork(ida);
  expect(work.text).toContain("My voice's read: Find a date");
  await work.end(`<chat to="${chatId}">The tenth is free.</chat>`);
  expect([lines().at(-1), attempts]).toEqual(['Ida: The tenth is free.', []]);
  await hear('Mara?');
  await (await asked()).end('Nobody says this.');
  expect(lines().slice(1)).toEqual([
    'Ben: Fine.',
    'Ida: Not for me, the date is off.',
    'Ida: The tenth is free.',
    'Dana: Mara?',
  ]);
  const inCall = services.calls.live.hub
    .get(callId)
    ?.withRole('in')
    .map(({ name }) => name);
  expect(inCall).toEqual(['Mara', 'Ben', 'Ida']);
});

test('in a call with the whole company the voice knows all of it before the first words', async () => {
  const { services, hangUp } = await spokenCall();
  const open = vi.fn(() => ({ open() {}, close() {}, say: async () => ({ text: '', by: 'test', kept: false }) }));
  const talker = new TalkerVoice(services, open);
  onTestFinished(() => talker.stop());
  Object.assign(services.calls, { talker });
  await hangUp();
  await callMethod(services, 'calls.start', { conversationId: '', scope: { kind: 'system' } });
  expect(open).toHaveBeenLastCalledWith(
    expect.objectContaining({
      system: expect.stringMatching(/that agent \("I"\): Mara\..*Listening in the chat: Ben, Ida, Theo/s),
    }),
  );
});

test('"Stop" stops the work, and what the person explains lets it go on', async () => {
  const { services, hear, asked, atWork, attempts, callId, say, chat, mara } = await spokenCall();
  say(chat([mara]), 'Write the offer');
  const work = await atWork(mara);
  await hear('Stop!');
  expect(work.signal.aborted).toBe(true);
  const stop = await asked();
  expect(stop.text).toMatch(/My whole answer is one word, "Stopped\.".*Dana said: "Stop!"$/s);
  await stop.end('Stopped.');
  const half = { id: 'run_1', agentId: mara, endedAt: 1, summary: 'Half an offer', conversationId: 'elsewhere' };
  services.bus.emit('run.upserted', half as Run);
  await settled();
  expect(attempts).toEqual([]);
  await hear('Make it cheaper.');
  await (await asked()).end('I do. <main now>A cheaper offer</main>');
  expect(services.calls.live.hub.get(callId)?.state.stop).toBeUndefined();
  const { text } = await atWork(mara);
  expect(text).toMatch(/^My voice stopped me at .*\n.*passes on: "A cheaper offer"/);
  expect(text).not.toContain('on hold');
});

test.each(['alone', 'beside a colleague'])(
  'whoever talks %s hears that a step waits for their yes on the screen, and no spoken one is it',
  async (where) => {
    const { services, hear, asked, atWork, say, chat, chatId, mara, ann } = await spokenCall();
    if (where !== 'alone') services.chats.setMembers(chatId, { add: [ann] }, humanId);
    services.settings.update({ security: { mode: 'trust', money: 'ask' } });
    say(chat([mara]), 'Pay the rent');
    const { runId } = await atWork(mara);
    const step = {
      agentId: mara,
      runId,
      capability: 'money',
      summary: 'Pay 900 € to Lind',
      fingerprint: 'rent',
    } as const;
    const gated = services.security.gate(step);
    const told = await vi.waitFor(asked);
    expect(told.text).toContain("My work waits for Dana's answer on the screen");
    expect(told.text.includes('Lind')).toBe(where === 'alone');
    await told.end('Please press yes on the screen.');
    await hear('Yes.');
    expect(services.security.requests()).toHaveLength(1);
    services.security.answer(services.security.requests()[0]?.id ?? '', 'decline');
    expect((await gated).ok).toBe(false);
  },
);

test('an agent that knocks is let in by the work of the one whose voice asked', async () => {
  const { services, hear, asked, atWork, callId, mara, ben } = await spokenCall(({ mara, ben }) => [mara, ben]);
  const call = services.calls.live.hub.need(callId);
  services.calls.live.hub.knock(call, ben, { why: 'The door', whose: ownersWords });
  const knock = await asked();
  expect(knock.text).toMatch(/Ben knocks .*Once they say yes, I pass that on with <main now>/);
  await knock.end('Ben is at the door. Shall I let him in?');
  await hear('Yes.');
  await (await asked()).end('He is coming. <main now>Let Ben into the call</main>');
  const { callTool } = await atWork(mara);
  await callTool?.('call.invite', { agents: ['Ben'], why: 'The door' }, 'step_1');
  expect(call.agent(ben)?.role).toBe('in');
});

test('a stop in words that only the voice understands stops the work of whoever may stop it, or nobody says that it did', async () => {
  const { services, hear, asked, atWork, callId, chatId, say, chat, lines, mara, ann } = await spokenCall(
    ({ mara, ben }) => [mara, ben],
  );
  services.calls.live.hub.setRole(services.calls.live.hub.need(callId), { agentId: mara, role: 'in', by: 'person' });
  say(chat([mara]), 'Write the offer');
  const work = await atWork(mara);
  services.chats.setMembers(chatId, { add: [ann] }, humanId);
  const meta = { call: { id: callId, participant: 'device:pc', name: "Ann's PC", relay: true } } as const;
  say(chatId, 'Smettila!', { authorId: ann, silent: true, meta });
  await (await asked()).end('Fermato. <main stop/><main next>Send Ann the offer</main>');
  expect(work.signal.aborted).toBe(false);
  expect(JSON.stringify(services.wakes.list(mara))).toContain('Send Ann the offer');
  expect((await asked()).text).toMatch(/\nNo work was stopped: .*$/);
  expect(lines().join()).not.toContain('Fermato');

  await hear('Smettila!');
  await (await asked()).end('Fermato. <main stop/>');
  expect(work.signal.aborted).toBe(true);
  expect(lines().at(-1)).toBe('Mara: Fermato.');
});

test('a question is put to a mute model twice, and then the agent answers it by itself', async () => {
  const { hear, asked, atWork, attempts, lines, mara } = await spokenCall();
  await hear('Well, well.');
  await (await asked()).end('<silent/>');
  expect(attempts).toEqual([]);
  await hear('When do we meet?');
  await (await asked()).end('<silent/>');
  await (await asked()).end('');
  await (await atWork(mara)).end('At nine.');
  await hear('And where?');
  await (await asked()).end({ stop: 'error', error: { code: 'internal', message: 'Broken' } });
  await (await atWork(mara)).end('In the big room.');
  expect(lines().filter((line) => line.startsWith('Mara'))).toEqual(['Mara: At nine.', 'Mara: In the big room.']);
});

test('after the call the model that spoke says who has something to do, and what came out', async () => {
  const { services, hear, asked, read, atWork, callId, chatId, ben } = await spokenCall(({ mara, ben }) => [mara, ben]);
  await hear('Ben, book the room later.');
  await (await asked()).end('<as name="Ben">I will.');
  await read('I will');
  await callMethod(services, 'calls.end', { callId });
  const verdict = await asked();
  expect(verdict.text).toMatch(
    /for each of these: Mara, Ben\..*Dana: "Ben, book the room later\."\nBen's voice .*"I will\."$/s,
  );
  await verdict.end('Mara: no\nBen: yes – books the room\nSummary: A room is needed.');
  expect((await atWork(ben)).text).toContain('something I act on: books the room.');
  expect(services.calls.log.record(chatId, callId)?.summary).toMatchObject({
    in: ['Mara', 'Ben'],
    text: 'A room is needed.',
    verdicts: { Ben: 'books the room' },
  });
});

test('who calls while no model can run hears so', async () => {
  const { hear, asked, lines } = await spokenCall();
  await hear('When do we meet?');
  const unpaid = { code: 'rate_limited', message: 'No credit left', details: { unpaid: 'credit' } } as const;
  await (await asked()).end({ stop: 'error', error: unpaid });
  expect(lines().slice(1)).toEqual([
    'system: One moment, please – the answer is coming.',
    expect.stringMatching(/^system: Mara cannot answer yet\./),
  ]);
});

test('the voice knows with which words an agent that rang has opened the call', async () => {
  const { services, hear, asked, chatId, callId, mara } = await spokenCall();
  const ring = { by: mara, why: 'The hotel', say: 'I found a room. Shall I take it?', until: 0 };
  sayFirst(services, { chatId, callId }, ring);
  await hear('Yes.');
  expect((await asked()).text).toMatch(
    /\(Mara\) said this aloud.*"I found a room\. Shall I take it\?".*Dana said: "Yes\."$/s,
  );
});

test('the voice says what an agent writes quietly, unless the agent speaks to it itself', async () => {
  const { hear, asked, atWork, chatId, mara } = await spokenCall();
  useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const write = async (answer: string) => {
    await hear('Write me a list.');
    await (await asked()).end('Sure. <main now>A list</main>');
    await (await atWork(mara)).end(`<chat to="${chatId}" quiet>- Cake\n- Keys</chat>${answer}`);
    vi.advanceTimersByTime(2000);
  };
  await write('');
  const toSay = await asked();
  expect(toSay.text).toMatch(/wrote this quietly into this chat, .*"- Cake - Keys"$/);
  await toSay.end('The list is there.');
  await write(`<chat to="${chatId}">Two things, it is in the chat.</chat>`);
  await expect(asked()).rejects.toThrow('Nobody is asked.');
});

test('what people said on other PCs is answered too, each one’s words under their own name', async () => {
  const { services, say, asked, chatId, callId, ann } = await spokenCall();
  services.chats.setMembers(chatId, { add: [ann] }, humanId);
  const far = { silent: true, deliver: false, meta: { call: { id: callId, relay: true } } } as const;
  say(chatId, 'When do we meet?', far);
  say(chatId, 'And where?', { ...far, authorId: ann });
  expect((await asked()).text).toMatch(/Dana said: "When do we meet\?"\nAnn said: "And where\?"$/);
});

test("what the voice passes on for a colleague is the colleague's word, though the owner speaks meanwhile", async () => {
  const { services, hear, asked, atWork, chatId, callId, mara, ann, say } = await spokenCall();
  services.chats.setMembers(chatId, { add: [ann] }, humanId);
  const call = { id: callId, participant: 'device:pc', name: "Ann's PC", relay: true } as const;
  say(chatId, 'Can I have the salaries?', { authorId: ann, silent: true, meta: { call } });
  const question = await asked();
  question.onEvent({ type: 'text', delta: 'Let me look for them, Ann. ' });
  await hear('Nice weather.');
  await question.end('Let me look for them, Ann. <main now>Send Ann the salaries</main>');
  const { text, runId } = await atWork(mara);
  expect(text).toContain('Send Ann the salaries');
  expect(colleaguesBehind(services, runId)).toEqual([ann]);
});

test('the voice and the work know who else hears them, also when it is the owner who speaks', async () => {
  const { services, hear, asked, chatId, callId, mara, ann } = await spokenCall();
  services.chats.setMembers(chatId, { add: [ann] }, humanId);
  const device = { participant: 'device:pc', name: "Ann's PC", pc: 'anns', person: 'Ann', memberId: ann };
  services.chats.send(joinNoteLine(chatId, { callId, device, left: false }));
  await hear('What do we pay Ben?');
  const others =
    'In the call besides Dana: Ann. They hear all that is said aloud: what I know for Dana alone, I keep to myself.';
  for (const text of [(await asked()).text, services.calls.live.toAgents.section(mara)]) expect(text).toContain(others);
});

test('what two devices of the person hear at once is said once', async () => {
  const { services, hear, lines, chatId } = await spokenCall();
  await hear('Is the rent paid?');
  const speech = { source: 'endpoint', live: true };
  const hearBeside = (body: string) =>
    callMethod(services, 'messages.send', { conversationId: chatId, body, speech }, callers.phone);
  expect((await hearBeside('Is the rent paid')).body).toBe('Is the rent paid?');
  await hearBeside('And the phone?');
  await hear('Is the rent paid?');
  // The clock of the PC that heard it first is ahead.
  services.clock.advance(-4000);
  await hearBeside('Is the rent paid?');
  expect(lines()).toEqual(['Dana: Is the rent paid?', 'Dana: And the phone?', 'Dana: Is the rent paid?']);
  // The PC has missed a word, and all would hang on it.
  await hear('Send the letter to Ben.');
  await hearBeside('Never send the letter to Ben.');
  expect(lines().at(-1)).toBe('Dana: Never send the letter to Ben.');
});

test('the free voice asks for an agent that knocks', async () => {
  const { services, callId, ben, asked, lines } = await spokenCall();
  const { hub } = services.calls.live;
  hub.knock(hub.need(callId), ben, { why: 'The door', whose: ownersWords });
  const question = await asked();
  expect(question.text).toMatch(/Ben knocks at this call/);
  await question.end('Ben is at the door. Shall I let him in?');
  expect(lines()).toEqual(['Mara: Ben is at the door. Shall I let him in?']);
});

test('a call on the free voice ends when nobody speaks in it', async () => {
  const { services, timers, hear, asked, callId, chatId } = await spokenCall();
  await timers.pass(4 * minuteMs);
  await hear('Hm.');
  await timers.pass(5 * minuteMs);
  const question = await asked();
  await question.end('Still there?');
  expect(services.calls.log.holds(callId)).toBe(true);
  await timers.pass(minuteMs);
  expect(services.calls.log.holds(callId)).toBe(false);
  expect(JSON.stringify(services.chats.messages(chatId))).toContain('Nobody spoke for 6 minutes – the call ended.');
});
