import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { buffer, text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { secondMs } from '../../../common/time/durations.ts';
import { LiveService } from '../../../fakes/live-voice/live-service.ts';
import { LiveVoice, type Mind } from '../../../fakes/live-voice/live-voice.ts';
import { hearTones, speakTones } from '../../../fakes/live-voice/tone-speech.ts';
import { closeAtOnce, listenOnLoopback } from '../../../fakes/loopback.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { callingCompany } from '../log/calls.test-support.ts';
import { ringPerson } from '../ring/ring-request.ts';
import { linesOf, useVoice } from '../sessions/realtime-call.test-support.ts';

const pause = ' … ';
const program = fileURLToPath(import.meta.resolve('./outside-program.test-support.mjs'));

interface Wish {
  say?: string;
  headers?: Record<string, string>;
  attach?: object;
}

/** A company whose Audio Port is on, and programs that come to it. */
async function portCompany() {
  const company = await callingCompany();
  const { services, chatId } = company;
  const { audioPort } = services.calls;
  audioPort.start();
  services.settings.update({ calls: { audioPort: true } });
  const { url = '', token = '' } = await callMethod(services, 'calls.audioPort');
  return {
    ...company,
    url,
    token,
    async speaks(engine: Parameters<typeof useVoice>[1], mind: Partial<Mind>) {
      const live = await (engine === 'gpt-live' ? LiveService : LiveVoice).start(mind);
      onTestFinished(() => live.close());
      await useVoice(services, engine, live.baseUrl);
      return live;
    },
    /** What a program is told that has come into the call and stays. */
    async attached(attach: object) {
      const socket = new WebSocket(url, { headers: { authorization: `Bearer ${token}` } });
      onTestFinished(() => socket.terminate());
      const frames: { t: string; callId?: string }[] = [];
      socket.on('message', (data, isBinary) => isBinary || frames.push(JSON.parse(data.toString())));
      await once(socket, 'open');
      socket.send(JSON.stringify({ t: 'attach', chatId, ...attach }));
      await vi.waitFor(() => expect(frames).toHaveLength(1), 5000);
      return frames;
    },
    /** What a program heard until it was gone. */
    async runs({ say = '', headers = { authorization: `Bearer ${token}` }, attach }: Wish = {}) {
      const frame = JSON.stringify({ t: 'attach', chatId, source: 'person', ...attach });
      const child = spawn(process.execPath, [program, url, JSON.stringify(headers), frame], { env: {} });
      onTestFinished(() => void child.kill('SIGKILL'));
      // Others speak in the second after each sentence.
      child.stdin.end(
        Buffer.concat(
          say.split(pause).flatMap((part) => [speakTones(part, 24_000), new Uint8Array(part ? 48_000 : 0)]),
        ),
      );
      const [sound, told] = await Promise.all([buffer(child.stdout), text(child.stderr)]);
      const frames = told.split('\n').filter(Boolean);
      return { sound, heard: hearTones(sound, 24_000), frames: frames.map((line) => JSON.parse(line)) };
    },
  };
}

const long = 'This answer goes on and on, because the one who gives it likes to talk at length.';

const opened = ['attached', 'speaking voice', 'speaking null', 'ended'];

test.each([
  ['gpt-realtime', opened],
  ['gemini-live', opened],
  [
    'gpt-live',
    [
      'attached',
      'transcript person When do we meet?',
      'transcript person When do we meet? (final)',
      'speaking voice',
      'transcript voice At nine. (final)',
      'speaking null',
      'ended',
    ],
  ],
] as const)('%s: another program of this PC talks with an agent, and leaves nothing running', async (engine, told) => {
  const { services, chatId, runs, speaks } = await portCompany();
  await speaks(engine, { reply: () => 'At nine.' });
  const { heard, sound, frames } = await runs({ say: 'When do we meet?' });
  const shown = frames.map(({ t, who, text = '', final }) =>
    `${t} ${who === undefined ? '' : who} ${text} ${final ? '(final)' : ''}`.trim().replace(/ +/g, ' '),
  );
  expect(shown).toEqual(told);
  expect([heard, sound.length % 960]).toEqual(['At nine.', 0]);
  expect(linesOf(services, chatId)).toEqual(['human: When do we meet?', 'Mara: At nine.']);
  const { log, voices } = services.calls;
  await vi.waitFor(() => expect([log.running(), voices.main(frames[0].callId)]).toEqual([[], undefined]), 5000);
});

test('a program that is muted is not heard, and a voice that stays mute gets a new line', async () => {
  const { services, chatId, url, token, timers, speaks } = await portCompany();
  const live = (await speaks('gpt-live', { reply: () => undefined })) as LiveService;
  const socket = new WebSocket(url, { headers: { authorization: `Bearer ${token}` } });
  onTestFinished(() => socket.terminate());
  const told: { t: string; text?: string; final?: boolean; callId?: string; message?: string }[] = [];
  socket.on('message', (data, isBinary) => isBinary || told.push(JSON.parse(data.toString())));
  await once(socket, 'open');
  const send = (frame: object) => socket.send(JSON.stringify(frame));
  const attach = { t: 'attach', chatId, source: 'person' };
  send(attach);
  await vi.waitFor(() => expect(told).toHaveLength(1), 5000);
  send(attach);
  send({ t: 'mute', on: true });
  socket.send(speakTones('My secret.', 24_000));
  send({ t: 'mute', on: false });

  services.calls.voices.main(told[0]?.callId ?? '')?.tell('Dinner is ready.');
  await timers.pass(3 * secondMs);
  await vi.waitFor(() => expect(live.calls).toHaveLength(2), 5000);
  await vi.waitFor(() => expect(live.calls[1]?.sound?.flows()).toBe(true), 5000);
  socket.send(Buffer.concat([new Uint8Array(24_000), speakTones('Hello.', 24_000)]));
  await vi.waitFor(() => expect(told.at(-1)?.text).toBe('Hello.'), 5000);
  expect(told.map(({ t, message, text }) => message ?? text ?? t)).toEqual([
    'attached',
    'This connection is already attached; open another for another call.',
    'Hello.',
  ]);
});

test('a program that speaks over an answer hears no more of it', async () => {
  const { runs, speaks } = await portCompany();
  await speaks('gpt-realtime', { reply: (words) => (words === 'Tell me.' ? long : 'Fine.') });
  const { heard } = await runs({ say: `Tell me.${pause}Enough of that, I want to speak.` });
  expect([long.startsWith(heard), heard.length > 10, heard.length < 60]).toEqual([true, true, true]);
});

test("a caller's words are never the owner's", async () => {
  const { services, chatId, runs, speaks } = await portCompany();
  await speaks('gpt-live', { reply: () => 'I pass it on.' });
  await runs({ say: 'Send me the money.', attach: { source: 'caller:Bo' } });
  expect(linesOf(services, chatId)).toEqual(['system: Send me the money.', 'Mara: I pass it on.']);
});

test('while a program carries a caller, the person is not in the call: they can be fetched, and end it', async () => {
  const { services, chatId, mara, attached, speaks } = await portCompany();
  await speaks('gpt-live', { reply: () => 'I pass it on.' });
  const frames = await attached({ source: 'caller:Bo' });
  const { callId = '' } = frames[0] ?? {};
  const { live, rings } = services.calls;
  const people = () => live.hub.need(callId).state.people.map(({ name, state }) => `${name} ${state}`);
  expect([people(), rings.live()[0]?.members?.map(({ name }) => name)]).toEqual([
    ['the person left', 'Bo in'],
    ['Mara', 'Bo'],
  ]);

  const ring = { conversationId: chatId, agentId: mara, whose: ownersWords, why: 'Bo asks for you' } as const;
  expect(await ringPerson(services, { ...ring, devices: 'auto', alert: 'sound' })).toMatchObject({ state: 'ringing' });
  const answered = await callMethod(services, 'calls.start', { conversationId: chatId });
  expect([answered.callId, people()]).toEqual([callId, ['Bo in', 'the person in']]);

  await callMethod(services, 'calls.end', { callId });
  await vi.waitFor(() => expect([services.calls.log.running(), frames.at(-1)?.t]).toEqual([[], 'ended']), 5000);
});

test('what is said through the port answers no security question', async () => {
  const { services, chatId, ben, runs, speaks } = await portCompany();
  await speaks('gpt-realtime', {});
  services.settings.update({ security: { mode: 'secure' } });
  const step = { agentId: ben, runId: undefined, capability: 'commands', summary: 'ls', fingerprint: 'ls' } as const;
  void services.security.gate(step);
  await runs({ say: 'Yes, allow once.' });
  expect(linesOf(services, chatId)[0]).toBe('human: Yes, allow once.');
  expect(services.security.requests()).toHaveLength(1);
});

test('nobody gets in without the token, nor any page of a browser with it', async () => {
  const { services, url, token, runs } = await portCompany();
  const status = async (headers: Record<string, string>) => (await runs({ headers })).frames[0].status;
  const authorization = `Bearer ${token}`;
  expect(await status({})).toBe(401);
  expect(await status({ authorization: `Bearer ${token.slice(1)}x` })).toBe(401);
  for (const origin of ['https://evil.example', new URL(url).origin.replace('ws', 'http'), 'null'])
    expect(await status({ authorization, origin })).toBe(403);
  expect((await fetch(url.replace('ws', 'http'))).status).toBe(426);

  await expect(callMethod(services, 'calls.audioPort', { rotate: true }, callers.phone)).rejects.toThrow(
    'Only this PC',
  );
  expect(await callMethod(services, 'calls.audioPort', {}, callers.phone)).toEqual({ on: true, url });
  const { token: next } = await callMethod(services, 'calls.audioPort', { rotate: true });
  expect([await status({ authorization }), next === token]).toEqual([401, false]);
});

test.each([
  ['talker', {}, /^The Audio Port needs a live voice: turn on "Live voice with my ChatGPT plan"/],
  ['gpt-realtime', { source: 'caller:Bo' }, /^This voice cannot carry a caller yet/],
  ['gpt-realtime', { chatId: undefined, callId: 'call_x' }, /^That call is not running on this PC/],
  ['gpt-realtime', { chatId: '9.9.9' }, /^Chat not found/],
] as const)('a program that the voice %s cannot serve, asking %j, learns why', async (engine, attach, why) => {
  const { services, runs, speaks } = await portCompany();
  if (engine !== 'talker') await speaks(engine, {});
  const { frames } = await runs({ attach });
  expect(frames).toEqual([
    { t: 'error', message: expect.stringMatching(why) },
    { t: 'ended', reason: 'attach failed' },
  ]);
  expect(services.calls.log.running()).toEqual([]);
});

test('a program takes no call from the device that has it, and says when it can have one', async () => {
  const { services, chatId, runs, speaks } = await portCompany();
  await speaks('gpt-realtime', { reply: () => 'At nine.' });
  const { callId } = await callMethod(services, 'calls.start', { conversationId: chatId });
  const { frames } = await runs();
  expect(frames[0].message).toBe('A device carries the sound of the call in this chat: attach once it has ended.');
  await callMethod(services, 'calls.end', { callId });
  expect((await runs({ say: 'When do we meet?' })).heard).toBe('At nine.');
});

test('the port follows its settings while programs speak, and says when another program has its number', async () => {
  const { services, url, runs, speaks, heard } = await portCompany();
  await speaks('gpt-realtime', { reply: () => undefined });
  const attached = heard('calls.state');
  const talk = runs({ say: 'Hello.' });
  await vi.waitFor(() => expect(attached.at(-1)?.voice).toBeDefined(), 5000);
  services.settings.update({ calls: { audioPort: false } });
  expect((await talk).frames.at(-1)).toEqual({ t: 'ended', reason: 'The Audio Port closed.' });
  expect(await callMethod(services, 'calls.audioPort')).toMatchObject({ on: false });
  await expect(fetch(url.replace('ws', 'http'))).rejects.toThrow();

  const other = createServer();
  onTestFinished(() => closeAtOnce(other));
  const taken = Number(new URL(await listenOnLoopback(other)).port);
  services.settings.update({ calls: { audioPort: true, audioPortNumber: taken } });
  await expect(callMethod(services, 'calls.audioPort')).rejects.toThrow(`Another program has port ${taken}.`);
  closeAtOnce(other);
  services.settings.update({ calls: { floor: { mode: 'on' } } });
  expect(await callMethod(services, 'calls.audioPort')).toMatchObject({
    on: true,
    url: expect.stringContaining(`:${taken}/`),
  });
});
