import { expect, onTestFinished, test, vi } from 'vitest';
import type { Sent } from '../../../../common/methods/methods.ts';
import type { Hearing } from '../../../../common/records/hearing.ts';
import { attachmentOf } from '../../../../common/records/message.ts';
import type { OnSamples } from '../../../../common/sound/open-capture.ts';
import { RecordingOutbox } from './recording-outbox.ts';
import { leftTakes, TakeJournal } from './take-journal.ts';
import { TakeManager } from './take-manager.ts';

const blockMs = 32;
const voice = Float32Array.from({ length: blockMs * 16 }, (_, at) => 0.5 * Math.sin(at));
const hush = new Float32Array(voice.length);

/** A person at a microphone, and a runtime that knows recordings by their content. */
function speaker() {
  const outbox = new RecordingOutbox(null);
  const asked: Sent<'voice.transcribe'>[] = [];
  const notices: string[] = [];
  const link = { down: false, onHold() {} };
  const microphones: { onSamples: OnSamples; open: boolean }[] = [];
  const answers: (Partial<Hearing> | Error)[] = [];
  const phone: { hears?: string } = {};

  async function upload(recording: Blob, name: string) {
    if (link.down) throw new Error('lost');
    return { id: `file ${recording.size}`, name, mime: recording.type, size: recording.size, createdAt: 0 };
  }

  const attach = async (recording: Blob, name: string) => attachmentOf(await upload(recording, name));

  async function transcribe(params: Sent<'voice.transcribe'>): Promise<Hearing> {
    if (link.down) throw new Error('lost');
    asked.push(params);
    const answer = answers.shift() ?? {};
    if (answer instanceof Error) throw answer;
    return { text: `words ${asked.length}.`, ...answer };
  }

  const takes = new TakeManager({
    problem: () => undefined,
    async openMicrophone(onSamples) {
      const microphone = { onSamples, open: true };
      microphones.push(microphone);
      return { close: () => void (microphone.open = false) };
    },
    upload,
    attach,
    transcribe,
    now: () => 0,
    lost: (error) => error instanceof Error && error.message === 'lost',
    offline: () => link.down,
    hold(...recording) {
      link.onHold();
      return outbox.hold(...recording);
    },
    drop: (take) => outbox.dropTake(take),
    notice: ({ body }) => notices.push(body),
    direct: { ready: () => phone.hears !== undefined, hear: async () => phone.hears },
  });

  async function hears(samples: Float32Array, seconds: number): Promise<void> {
    for (let ms = 0; ms < seconds * 1000; ms += blockMs) microphones.at(-1)?.onSamples(samples, 16_000);
    await new Promise((resolve) => setTimeout(resolve));
  }
  return {
    takes,
    outbox,
    attach,
    link,
    asked,
    answers,
    notices,
    microphones,
    phone,
    say: (seconds: number) => hears(voice, seconds),
    pause: (seconds = 1) => hears(hush, seconds),
  };
}

test('a long take is heard while it goes on, and its unsure words keep their places', async () => {
  const { takes, asked, answers, notices, microphones, say, pause } = speaker();
  const unsure = (start: number, end: number) => ({ start, end, pct: 50, alts: [] });
  answers.push(
    { text: ' The old laundry. ', marks: [unsure(9, 16)] },
    { text: 'Then home.', marks: [unsure(5, 9)], planMissed: true, by: 'local' },
  );
  await takes.start(undefined, { language: 'en', chatId: '1.1.1' });
  await say(26);
  await pause();
  await say(2);
  expect(takes.heardPieces.value).toEqual([{ ms: expect.any(Number), text: ' The old laundry. ' }]);
  expect(await takes.finish()).toMatchObject({
    text: 'The old laundry. Then home.',
    marks: { uncertain: [unsure(8, 15), unsure(22, 26)] },
    kept: [],
  });
  expect(asked.map(({ before, language, chatId }) => [before, language, chatId])).toEqual([
    [undefined, 'en', '1.1.1'],
    ['The old laundry.', 'en', '1.1.1'],
  ]);
  expect(notices).toEqual(["The PC's speech model wrote it; unsure words are highlighted."]);
  expect(microphones.map(({ open }) => open)).toEqual([false]);
});

test('silence is no failure, and costs no call', async () => {
  const { takes, asked, pause } = speaker();
  await takes.start();
  await pause(5);
  expect([await takes.finish(), asked]).toMatchObject([{ text: '', kept: [] }, []]);
});

test('where the phone itself hears no words in a voice, the runtime listens', async () => {
  const { takes, phone, asked, say } = speaker();
  for (const [hears, text] of [
    ['Good morning.', 'Good morning.'],
    ['', 'words 1.'],
  ] as const) {
    phone.hears = hears;
    await takes.start();
    await say(2);
    expect((await takes.finish()).text).toBe(text);
  }
  expect(asked).toHaveLength(1);
});

test('what the connection kept from being heard is heard once it is back, or waits on this device', async () => {
  vi.stubGlobal('addEventListener', () => {});
  onTestFinished(() => void vi.unstubAllGlobals());
  const { takes, outbox, attach, link, asked, answers, say, pause } = speaker();
  answers.push(new Error('lost'));
  await takes.start();
  await say(26);
  await pause();
  link.down = true;
  await say(26);
  await pause();
  link.down = false;
  await say(2);
  expect(await takes.finish()).toMatchObject({ text: 'words 2. words 3. words 4.', kept: [] });
  expect(asked[1]?.fileId).toBe(asked[0]?.fileId);

  await takes.start(undefined, { owner: '1.1.1' });
  link.down = true;
  await say(26);
  await pause();
  await say(14);
  const error = 'The connection is down: the recording uploads once it is back.';
  const failure = await takes.finish().catch((error) => error);
  const held = { attachment: { fileId: expect.stringMatching(/^held\//) }, error };
  expect(failure).toMatchObject({ message: error, take: { kept: [held, held] } });

  const uploaded: unknown[] = [];
  link.down = false;
  await outbox.flush(attach, ({ name, owner }) => uploaded.push([name, owner]));
  expect(uploaded).toEqual([
    [expect.stringMatching(/^Dictation \d{4}-\d\d-\d\d \d\d-\d\d\.wav$/), '1.1.1'],
    [expect.stringMatching(/ \(2\)\.wav$/), '1.1.1'],
  ]);
  expect(await outbox.list()).toEqual([]);
});

test('a refused transcription keeps what is longer than a second, and many pieces as few recordings', async () => {
  const { takes, answers, say, pause } = speaker();
  answers.push(new Error('No model.'), new Error('No model.'));
  await takes.start();
  await say(0.5);
  expect(await takes.finish().catch((error) => error)).toMatchObject({ message: 'No model.', take: { kept: [] } });

  await takes.start();
  await say(3);
  const stored = { attachment: { fileId: expect.stringMatching(/^file /) }, error: 'No model.' };
  expect(await takes.finish().catch((error) => error)).toMatchObject({ take: { kept: [stored] } });

  await takes.start(undefined, { hear: false });
  for (let piece = 0; piece < 24; piece++) {
    await say(26);
    await pause(0.7);
  }
  const { kept } = await takes.keep();
  expect(kept.map(({ lengthMs, attachment }) => [Math.round(lengthMs / 60_000), attachment.size])).toEqual([
    [10, 44 + kept[0]!.lengthMs * 32],
    [1, 44 + kept[1]!.lengthMs * 32],
  ]);
});

test('what is missing from the words is kept however short it is, or said to be lost', async () => {
  const { takes, answers, say, pause } = speaker();
  answers.push({ text: 'Send it to Ben.' }, new Error('No model.'));
  await takes.start();
  await say(26);
  await pause();
  await say(0.5);
  const stored = { attachment: { fileId: expect.stringMatching(/^file /) }, error: 'No model.' };
  expect(await takes.finish()).toMatchObject({ text: 'Send it to Ben.', kept: [stored], lost: undefined });

  const left = { number: 1, name: 'a.wav', ms: 2000, voiceless: false };
  const pieces = [
    { ...left, heard: { text: 'Not' } },
    { ...left, number: 2 },
  ];
  const journal = new TakeJournal({ id: 'take-1', at: 0, draft: '1.1.1', text: '' });
  const finished = await takes.finishLeft({ journal, pieces }, {});
  expect(finished).toMatchObject({ text: 'Not', kept: [], lost: 'The recording is gone.' });
});

test('a recording is gone only when the store says so', async () => {
  const stored = new Map<string, unknown>();
  const store = {
    get: async (key: string) => stored.get(key),
    set: async (key: string, value: unknown) => stored.set(key, value),
    remove: async (key: string) => stored.delete(key),
    values: async () => [...stored.values()],
  };
  const outbox = new RecordingOutbox(store);
  const { key } = await outbox.hold(new Blob(['sound']), 'a.wav');
  expect([(await outbox.read(key))?.size, await outbox.read('other')]).toEqual([5, undefined]);
  store.get = store.values = () => Promise.reject(new Error('Busy'));
  await expect(outbox.read(key)).rejects.toThrow('could not be read');
});

test('what was cancelled stays so while the store cannot be read', async () => {
  const marks: Record<string, string> = { 'ot.take-gone.take-1': 'cancelled' };
  const localStorage = { removeItem: (key: string) => delete marks[key] };
  vi.stubGlobal('localStorage', Object.setPrototypeOf(marks, localStorage));
  const open = () => {
    throw new Error('Busy');
  };
  vi.stubGlobal('indexedDB', { open });
  onTestFinished(() => void vi.unstubAllGlobals());
  expect([await leftTakes(), Object.keys(marks)]).toEqual([[], ['ot.take-gone.take-1']]);
});

test('one take at a time: a later start or a cancel closes the microphone that is still opening', async () => {
  const { takes, microphones, say } = speaker();
  const ended: string[] = [];
  await takes.start(() => ended.push('first'));
  await say(2);
  const second = takes.start(() => ended.push('second')).catch(({ message }) => message);
  const third = takes.start(() => ended.push('third')).catch(({ message }) => message);
  takes.cancel();
  expect(await Promise.all([second, third])).toEqual(Array(2).fill('Dictation was cancelled.'));
  expect([ended, takes.active, microphones.some(({ open }) => open)]).toEqual([['first', 'second'], false, false]);
});

test('a dictation that is cancelled while its recordings are put aside leaves none of them', async () => {
  vi.stubGlobal('navigator', {});
  onTestFinished(() => void vi.unstubAllGlobals());
  const { takes, outbox, link, say } = speaker();
  const stop = new AbortController();
  await takes.start(undefined, { owner: '1.1.1', place: { draft: '1.1.1', text: '' } });
  link.down = true;
  link.onHold = () => stop.abort();
  await say(3);
  await expect(takes.finish(undefined, { signal: stop.signal })).rejects.toThrow('cancelled');
  await expect.poll(() => outbox.list()).toEqual([]);
});
