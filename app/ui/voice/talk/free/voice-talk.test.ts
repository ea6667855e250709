import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Method } from '../../../../../common/methods/methods.ts';
import type { CallRecord } from '../../../../../common/records/call.ts';
import type { Message, MessageMeta } from '../../../../../common/records/message.ts';
import { linkLost, RpcError } from '../../../foundation/link/rpc-error.ts';
import type { VoiceConversation } from '../talk-state.ts';
import { type TalkNeeds, VoiceTalk } from './voice-talk.ts';

beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
});

const device = { participant: 'device:pc', name: 'Desk', pc: 'pc1' };
const record = (changes: Partial<CallRecord> = {}): CallRecord => ({
  id: 'c1',
  startedAt: 0,
  lines: [],
  ...device,
  ...changes,
});

/** A page that talks with chats, whose runtime and voice the test plays. */
async function talking(...chats: string[]) {
  return talkingIn({}, ...chats);
}

async function talkingIn(
  { started, toRead = 'written' }: { started?: object; toRead?: ReturnType<TalkNeeds['toRead']> },
  ...chats: string[]
) {
  const room = { hasAgents: true, isHeard: true };
  const said: string[] = [];
  const calls: [Method, Record<string, unknown>][] = [];
  const answers: Partial<Record<Method, () => unknown>> = {
    'calls.start': () => ({ callId: 'c1', holder: 'pc1/device:pc', ...started }),
    'calls.live': () => ({ calls: [{ callId: 'c1' }] }),
    'messages.list': () => [],
  };
  const listeners = new Map<string, (data: never, isNew?: boolean) => void>();
  let seq = 0;
  let shown: VoiceConversation[] = [];
  let ends = 0;
  let why: string | undefined;
  let end: (() => void) | undefined;
  const on = (event: string, listener: (data: never) => void) => {
    listeners.set(event, listener);
    return () => {};
  };
  const rpc = {
    on,
    onOpen: (listener: () => void) => on('open', listener),
    subscribe() {},
    unsubscribe() {},
    async call(method: Method, params: Record<string, unknown> = {}) {
      calls.push([method, params]);
      const given = await answers[method]?.();
      return method === 'messages.send' ? (given ?? { seq: ++seq, meta: { call: { id: 'c1' } } }) : given;
    },
  };
  const talk = new VoiceTalk({
    rpc: rpc as unknown as TalkNeeds['rpc'],
    voice: {
      speak({ text }, done) {
        said.push(text);
        end = done;
      },
      cancel() {
        end = undefined;
        return 10;
      },
      ahead() {},
    },
    changed(conversations, reason) {
      shown = conversations;
      if (shown.length === 0) ends++;
      why = reason ?? why;
    },
    isOwn: ({ authorId }) => authorId === 'human',
    nameOf: (id) => id.toUpperCase(),
    titleOf: (chatId) => `Room ${chatId}`,
    isAtWork: () => false,
    shown: async () => [],
    hasAgents: () => room.hasAgents,
    isHeard: () => room.isHeard,
    toRead: () => toRead,
  });
  for (const chatId of chats) await talk.start(chatId);
  const lines = new Map<string, Message>();
  const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
  return {
    talk,
    room,
    said,
    answers,
    pass,
    status: () => shown.map(({ status, hint }) => hint ?? status),
    why: () => why,
    /** How often the microphone was closed. */
    ends: () => ends,
    tell: (event: string, data?: object) => listeners.get(event)?.(data as never),
    asked: (method: Method) => calls.flatMap(([name, params]) => (name === method ? [params] : [])),
    /** The voice has read its line. */
    async read() {
      end?.();
      await pass();
    },
    /** An agent's line, as it stands now. */
    async line(
      by: string,
      body: string,
      { id = by, state = 'final', chat = 'a', ...more }: Partial<Message> & { chat?: string } = {},
    ) {
      const known = lines.get(id);
      const meta: MessageMeta = { call: { id: 'c1', voice: 'talker' } };
      const message = { kind: 'text', authorKind: 'agent', seq: known?.seq ?? ++seq, meta, ...more } as Message;
      lines.set(id, message);
      const data = { ...message, id, state, body, conversationId: chat, authorId: by };
      listeners.get(known ? 'message.updated' : 'message.created')?.(data as never);
      await pass();
    },
    /** The person says it, and it is heard at once. */
    async hears(text?: string, isDoubtful?: true) {
      void talk.said({ heard: Promise.resolve({ fileId: 'f1', text }), endedAt: 0, ...(isDoubtful && { isDoubtful }) });
      await pass();
    },
  };
}

test('an answer is read while it is written, and nothing of it twice', async () => {
  const { said, line, read, asked, talk } = await talking('a');
  await line('ann', 'It comes on Thursday. It ho', { state: 'streaming' });
  await line('ann', 'It comes on Thursday. It holds twelve boxes. And', { state: 'streaming' });
  await read();
  await line('ann', 'It comes on Thursday. It holds twelve boxes. And paper.');
  await read();
  await read();
  await line('ann', 'It comes on Thursday. It holds twelve boxes. And paper.', { editedAt: 1 });
  expect(said).toEqual(['It comes on Thursday.', 'It holds twelve boxes.', 'And paper.']);
  const reading = { callId: 'c1', messageId: 'ann' };
  expect(asked('calls.reading')).toEqual([
    { ...reading, on: true },
    { ...reading, on: false },
  ]);
  expect(talk.isReading).toBe(false);
});

test('what an agent asks in a block is heard, and what it only shows is not', async () => {
  const { said, line } = await talking('a');
  const block = (fields: object) => `\n\n\`\`\`ui\n${JSON.stringify(fields)}\n\`\`\``;
  const table = block({ type: 'table', columns: ['Shop', 'Price'], rows: [['Lind', '899 €']] });
  const ask = block({ type: 'approve', action: 'Buy the screen at Lind?', amount: { value: 899, currency: 'EUR' } });
  await line('ann', `I compared the offers.${table}${ask}`);
  expect(said).toEqual(['I compared the offers. Buy the screen at Lind? 899 EUR']);
});

test('speaking over an answer leaves out its rest, and what others want to say comes afterwards', async () => {
  const { talk, said, line, hears, asked } = await talking('a');
  await line('ann', 'It comes on Thursday. It ho', { state: 'streaming' });
  await line('ben', 'I have the bill.');
  talk.speaking(true);
  talk.interrupt();
  await line('ann', 'It comes on Thursday. It holds twelve boxes.');
  await line('cleo', 'I have the keys.');
  expect(said).toEqual(['It comes on Thursday.']);
  talk.speaking(false);
  await hears('Which Thursday?');
  await hears('And when?');
  expect(said).toEqual(['It comes on Thursday.', 'BEN: I have the bill.']);
  expect(asked('calls.reading')[1]).toEqual({ callId: 'c1', messageId: 'ann', on: false, heardChars: 10 });
  const speech = { source: 'endpoint', live: true, call: 'c1' };
  expect(asked('messages.send')).toMatchObject([
    { body: 'Which Thursday?', speech: { ...speech, cut: true } },
    { body: 'And when?', speech },
  ]);
});

test.each<[what: string, text: string | undefined, stops: boolean]>([
  ['a cough', '', false],
  ['its own echo', 'comes on thursday', false],
  ['a word', 'Stop!', true],
  ['a word of an earlier answer', 'No.', true],
])('over an answer, %s counts for what it is', async (_, text, stops) => {
  const { talk, line, read, hears, asked, status } = await talking('a');
  await line('ann', 'No, not today.', { id: 'earlier' });
  await read();
  await line('ann', 'It comes on Thursday.');
  await line('cleo', 'Stop!', { authorKind: 'human', silent: true });
  await hears(text, true);
  await vi.advanceTimersByTimeAsync(3000);
  expect([talk.isReading, asked('messages.send').length, status()]).toEqual(
    stops ? [false, 1, ['responding']] : [true, 0, ['speaking']],
  );
});

test('"Stop" takes what was still to be said, and a chat that ends its own lines alone', async () => {
  const { talk, said, line, read, tell, asked } = await talking('b', 'a');
  await line('ann', 'One thing first.');
  await line('ben', 'Never heard.');
  await line('dan', 'News from here.', { chat: 'b' });
  tell('calls.state', { conversationId: 'a', callId: 'c1', silencedAt: 1 });
  expect(said).toEqual(['One thing first.', 'Room b: News from here.']);
  const heard = asked('calls.reading').flatMap(({ messageId, heardChars }) => heardChars ?? messageId);
  expect(heard).toEqual(['ann', 10, 'dan', 0]);
  talk.stop('b');
  await line('cleo', 'Stopped.');
  await read();
  expect(said.slice(2)).toEqual(['CLEO: Stopped.']);
});

test('a "stop" from before this window came into the call silences nothing here', async () => {
  const { talk, answers, said, line, read, tell } = await talking();
  answers['calls.start'] = () => ({ callId: 'c1', holder: 'pc1/device:pc', live: { silencedAt: 1 } });
  await talk.start('a', 'c1');
  await line('ann', 'One thing first.');
  await line('ben', 'And this.');
  tell('calls.state', { conversationId: 'a', callId: 'c1', silencedAt: 1 });
  await read();
  expect(said).toEqual(['One thing first.', 'BEN: And this.']);
});

test('nobody waits for ever for words that nobody hears', async () => {
  const { talk, said, line, pass } = await talking('a');
  void talk.said({ heard: new Promise(() => {}), endedAt: 0 });
  await line('ann', 'Are you there?');
  expect(said).toEqual([]);
  await pass(3000);
  expect(said).toEqual(['Are you there?']);
});

test.each([
  ['a line', 'One.'],
  ['a recording that nobody could hear', undefined],
])('what was said while %s is on its way goes out after it, as one', async (_, first) => {
  const { hears, answers, asked, pass } = await talking('a');
  let arrive = () => {};
  answers['messages.send'] = () => new Promise<void>((resolve) => (arrive = resolve));
  for (const words of [first, 'Two.', 'Three.']) await hears(words);
  arrive();
  await pass();
  expect(asked('messages.send').map(({ body }) => body)).toEqual([first ?? '', 'Two.\nThree.']);
});

test('nobody seems to work on words that are yet to be heard, and the person learns what became of them', async () => {
  const { hears, answers, line, status } = await talking('a');
  answers['messages.send'] = async () => ({ seq: 1, meta: {} });
  const told = async (dictation: MessageMeta['dictation']) => {
    await hears(undefined);
    const before = status();
    await line('human', '', { authorKind: 'human', id: 'l1', meta: { dictation } });
    return [...before, ...status()];
  };
  const kept = expect.stringContaining('could not be heard yet');
  expect(await told({ fileId: 'f1' })).toEqual([kept, 'listening']);
  expect(await told({ fileId: 'f1', failed: true })).toEqual([kept, expect.stringContaining('say it again')]);
});

test('a line that is lost with the link is asked for again, and a chat that takes none ends the talk', async () => {
  const { hears, answers, status, why } = await talking('a');
  answers['messages.send'] = () => Promise.reject(linkLost());
  await hears('Hello?');
  expect(status()).toEqual(['I did not catch that. Please say it again.']);
  answers['messages.send'] = () => Promise.reject(new RpcError({ code: 'forbidden', message: 'You have left.' }));
  await hears('Hello?');
  expect([status(), why()]).toEqual([[], 'You have left.']);
});

test('answers to what was said to another device are read there', async () => {
  const { said, line, hears, read } = await talking('a');
  const mine = { authorKind: 'human', chat: 'a', silent: true } as const;
  await line('human', 'From the kitchen.', { ...mine, id: 'l1' });
  await line('ann', 'Heard there.');
  expect(said).toEqual([]);
  await hears('Back at the desk.');
  await line('ben', 'Heard here.');
  await read();
  expect(said).toEqual(['Heard here.']);
});

test('of two devices that hear the same words at once, one reads the answer', async () => {
  const { said, line, hears, answers, status, pass } = await talking('a');
  let answer = (_: object) => {};
  answers['messages.send'] = () => new Promise<object>((resolve) => (answer = resolve));
  await hears('Is it paid?');
  await line('human', 'Is it paid?', { authorKind: 'human', silent: true, id: 'l1' });
  answer({ seq: 1, meta: { call: { id: 'c1', participant: 'device:dev_phone' } } });
  await pass();
  expect(status()).toEqual(['listening']);
  await line('ann', 'Since Monday.');
  expect(said).toEqual([]);
});

const joined = { joined: true } as const;
const apart = { ...joined, apart: true } as const;

test.each<[where: string, started: object, toRead: 'written' | 'spoken' | 'nothing', heard: string[]]>([
  ['beside another device of the person', joined, 'written', []],
  ["in a colleague's call", apart, 'written', ['It comes on Thursday.']],
  ["in a colleague's call with a live voice that is not heard", apart, 'spoken', ['On Thursday, she says.']],
  ["in a colleague's call with a live voice that is heard", apart, 'nothing', []],
])('%s, a window reads aloud what the person would not hear', async (_, started, toRead, heard) => {
  const { said, line, read } = await talkingIn({ started, toRead }, 'a');
  await line('ann', 'It comes on Thursday.', { meta: {} });
  await line('ann', 'On Thursday, she says.', {
    id: 'said',
    silent: true,
    meta: { call: { id: 'c1', voice: 'realtime', spoken: true } },
  });
  await read();
  expect(said).toEqual(heard);
});

test('a colleague who speaks on over an answer cuts it off, and the next one waits for them', async () => {
  const { talk, said, line, pass, asked } = await talking('a');
  await line('ann', 'It comes on Thursday.');
  talk.othersSpeak('a', true);
  await pass(200);
  talk.othersSpeak('a', false);
  await pass(1000);
  expect(talk.isReading).toBe(true);
  talk.othersSpeak('a', true);
  await pass(400);
  await line('ben', 'I have the bill.');
  expect([talk.isReading, said]).toEqual([false, ['It comes on Thursday.']]);
  expect(asked('calls.reading').at(-1)).toMatchObject({ messageId: 'ann', on: false, heardChars: 10 });
  talk.othersSpeak('a', false);
  expect(said.at(-1)).toBe('BEN: I have the bill.');
});

test.each<[what: string, changes: Partial<CallRecord>, ends: boolean, why?: string]>([
  ['goes on', {}, false],
  ['was moved to a phone', { participant: 'device:phone' }, true],
  ['has ended', { endedAt: 9 }, true, 'The call has ended. Call again to go on.'],
])('a call that %s', async (_, changes, ends, reason) => {
  const { line, status, why, asked } = await talking('a');
  await line('system', '', { kind: 'status', meta: { call: record(changes) } as MessageMeta });
  expect([status(), why(), asked('calls.end')]).toEqual([ends ? [] : ['listening'], reason, []]);
});

test('a call that ends while a line is on its way ends the talk after it', async () => {
  const { talk, answers, line, pass, status, ends } = await talking('a');
  let arrive = () => {};
  answers['messages.send'] = () => new Promise<void>((resolve) => (arrive = resolve));
  talk.add('a', 'Bye.');
  await pass();
  await line('system', '', { kind: 'status', meta: { call: record({ endedAt: 9 }) } as MessageMeta });
  expect(status()).toEqual(['responding']);
  arrive();
  await pass();
  expect([status(), ends()]).toEqual([[], 1]);
});

test('a device that joined another one carries the call on without it, until the call is moved away', async () => {
  const { line, said, status } = await talkingIn({ started: joined }, 'a');
  const phone = { participant: 'device:phone', name: 'Phone', pc: 'pc1' };
  const recordIs = (changes: Partial<CallRecord>) =>
    line('system', '', { kind: 'status', meta: { call: record(changes) } as MessageMeta });
  await recordIs(phone);
  await recordIs({ ...phone, joined: [device] });
  await line('human', 'When does it come?', { authorKind: 'human' });
  await line('ann', 'Heard at the phone.');
  await recordIs({});
  await line('ben', 'On Thursday.');
  expect([said, status()]).toEqual([['On Thursday.'], ['speaking']]);
  await recordIs(phone);
  expect(status()).toEqual([]);
});

test('what is heard once the call is over is for nobody, and leaves the next call alone', async () => {
  const { talk, answers, asked, pass, ends } = await talking('a');
  let hear = (_: { fileId: string; text: string }) => {};
  void talk.said({ heard: new Promise((resolve) => (hear = resolve)), endedAt: 0 });
  let arrive = () => {};
  answers['messages.send'] = () => new Promise<void>((resolve) => (arrive = resolve));
  talk.add('a', 'Bye.');
  await pass();
  talk.stop();
  arrive();
  await pass();
  expect(ends()).toBe(1);
  await talk.start('b');
  hear({ fileId: 'f1', text: 'And tell nobody else.' });
  await pass();
  expect(asked('messages.send').map(({ body }) => body)).toEqual(['Bye.']);
});

test('what the person says is for the chat that listened when they began, and for no other one', async () => {
  const { talk, hears, asked } = await talking('a', 'b');
  talk.speaking(true);
  await talk.start('a');
  // Hanging up there ends the sentence.
  expect([talk.isSpokenTo('a'), talk.isSpokenTo('b')]).toEqual([false, true]);
  await hears('Order paper.');
  talk.speaking(false);
  expect(asked('messages.send')).toMatchObject([{ conversationId: 'b' }]);
  talk.speaking(true);
  talk.stop('a');
  await hears('And tell nobody else.');
  expect(asked('messages.send')).toHaveLength(1);
});

test('while it only rings nothing said or typed goes out, and people keep no sound that nobody could write down', async () => {
  const { talk, room, hears, asked } = await talking('a');
  Object.assign(room, { hasAgents: false, isHeard: false });
  expect([talk.isUnheard, talk.add('a', 'Typed.')]).toEqual([true, false]);
  await hears('Does she pick up?');
  room.isHeard = true;
  expect(talk.isUnheard).toBe(false);
  await hears();
  await hears('Hello Ann.');
  expect(asked('messages.send').map(({ body }) => body)).toEqual(['Hello Ann.']);
  room.hasAgents = true;
  await hears();
  expect(asked('messages.send')[1]).toMatchObject({ attachments: [{ fileId: 'f1' }] });
});

test('the call has the last words of whoever hangs up before it ends, which they do not wait for', async () => {
  const { talk, answers, asked, pass, ends } = await talking('a');
  let hear = (_: { fileId: string; text: string }) => {};
  void talk.said({ heard: new Promise((resolve) => (hear = resolve)), endedAt: 0 });
  let arrive = () => {};
  answers['messages.send'] = () => new Promise<void>((resolve) => (arrive = resolve));
  void talk.hangUp('a');
  expect(ends()).toBe(1);
  hear({ fileId: 'f1', text: 'And take the small one.' });
  await pass();
  expect([asked('messages.send'), asked('calls.end')]).toMatchObject([[{ body: 'And take the small one.' }], []]);
  arrive();
  await pass();
  expect(asked('calls.end')).toEqual([{ callId: 'c1' }]);
});

test.each([
  ['is gone', []],
  ['was moved to a phone', [{ callId: 'c1', holder: 'pc1/device:phone' }]],
])('after a break, a call that %s ends the talk', async (_, calls) => {
  const { answers, asked, tell, pass, status } = await talking('a');
  tell('open');
  await pass();
  expect([status(), asked('calls.start').length]).toEqual([['listening'], 2]);
  answers['calls.live'] = () => ({ calls });
  tell('open');
  await pass();
  expect([status(), asked('calls.start').length]).toEqual([[], 2]);
});

test('a talk ends when the PC that holds its call is gone, and not when it is soon back', async () => {
  const { tell, pass, status, why, asked } = await talkingIn({ started: apart }, 'a');
  const listed = async (...calls: object[]) => {
    tell('calls.live', { calls });
    await pass(9000);
  };
  await listed();
  await listed({ callId: 'c1' });
  await listed();
  expect(status()).toEqual(['listening']);
  await listed();
  expect([status(), why(), asked('calls.end')]).toEqual([[], expect.stringMatching(/call ended/), [{ callId: 'c1' }]]);
});

test('an answer that came while the link was down is read once it is back', async () => {
  const { answers, hears, line, read, said, tell, pass } = await talking('a');
  await hears('When does it come?');
  await line('ann', 'On Thursd', { state: 'streaming' });
  const missed = { kind: 'text', authorKind: 'agent', state: 'final', conversationId: 'a' };
  const meta = { call: { id: 'c1', voice: 'talker' } };
  answers['messages.list'] = () => [
    { ...missed, meta, id: 'old', seq: 1, authorId: 'ann', body: 'Said long ago.' },
    { ...missed, meta, id: 'ann', seq: 2, authorId: 'ann', body: 'On Thursday.' },
    { ...missed, meta, id: 'ben', seq: 3, authorId: 'ben', body: 'At noon.' },
  ];
  for (let breaks = 0; breaks < 2; breaks++) {
    tell('open');
    await pass();
  }
  await read();
  await read();
  expect(said).toEqual(['On Thursday.', 'BEN: At noon.']);
});

test('what an agent says as the call is taken is read once the call stands', async () => {
  const { talk, answers, line, said, asked, pass } = await talking();
  let stand = () => {};
  answers['calls.start'] = () =>
    new Promise((resolve) => (stand = () => resolve({ callId: 'c1', holder: 'pc1/device:pc' })));
  void talk.start('a', 'c1');
  await line('ann', 'The delivery is here.');
  expect(said).toEqual([]);
  stand();
  await pass();
  expect([said, asked('calls.reading').length]).toEqual([['The delivery is here.'], 1]);
});
