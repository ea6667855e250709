import { expect, test } from 'vitest';
import { errorText } from '../../../../common/errors.ts';
import { humanId } from '../../../../common/ids.ts';
import { origins } from '../../../../common/origin.ts';
import type { Message } from '../../../../common/records/message.ts';
import { attachmentOf } from '../../../../common/records/message.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { MediaAnswer } from '../../../../fakes/media-provider/media-provider.ts';
import { gate } from '../../../../fakes/model-server/steps.ts';
import { callMethod } from '../../../../tests/support/call-method.ts';
import { testDevice } from '../../../../tests/support/numbered-pc.ts';
import { editMessage } from '../../../org/chats/lines/edit-line.ts';
import { quickTask } from '../../../tasks/quick-add/quick-task.ts';
import { Ownership } from '../../../tasks/watch/ownership.ts';
import { hearingCompany, transcriptions } from '../hearing.test-support.ts';
import { VoiceNoteTranscripts } from './voice-note-transcripts.ts';

/** The waits between tries pass at once, and are noted in minutes. */
async function dictating() {
  const company = await hearingCompany();
  const { services, chat, say, record, mara } = company;
  const waits: number[] = [];
  services.voiceNotes.stop();
  services.voiceNotes = new VoiceNoteTranscripts(services, {
    set: (next, ms) => setImmediate(() => [waits.push(ms / minuteMs), next()]),
    clear() {},
  });
  const chatId = chat([mara]);
  return {
    ...company,
    waits,
    dictate: async () => say(chatId, '', { attachments: [attachmentOf(await record())] }),
    idle: () => expect.poll(() => services.voiceNotes.busy()).toBe(false),
    now: ({ id }: Message) => services.chats.messageStore.get(id),
  };
}

test('the agent is woken once the words stand in the line, and does not get them twice', async () => {
  const { services, service, dictate, idle, now, woken } = await dictating();
  await service();
  const line = await dictate();
  expect(woken()).toEqual({});
  await idle();
  expect([now(line)?.body, woken()]).toEqual(['Hello there.', { Mara: 'message' }]);
  expect(services.attachmentTexts.text(line.attachments[0]!)).toEqual({
    note: 'dictation – its words are the message text',
  });
});

test('a busy provider is tried six times; then the line is marked, and the person can have it heard again', async () => {
  const { services, service, dictate, idle, now, waits } = await dictating();
  (await service()).answer(transcriptions, ...Array(7).fill({ status: 429 }));
  const line = await dictate();
  await idle();
  expect([waits, now(line)?.meta.dictation?.failed]).toEqual([[1, 2, 4, 8, 16], true]);
  const again = () => callMethod(services, 'voice.retranscribe', { messageId: line.id }).catch(errorText);
  expect(await again()).toMatch(/^This recording could not be heard this time; it stays here to try again\. \w/);
  expect([await again(), await again()]).toEqual([{ ok: true }, 'This message has no failed recording to hear again.']);
  expect(now(line)?.body).toBe('Hello there.');
});

test('whoever wants a recording heard where nothing can is told what is missing', async () => {
  const { services, dictate, idle } = await dictating();
  const { id: messageId } = await dictate();
  await idle();
  const again = () => callMethod(services, 'voice.retranscribe', { messageId });
  await expect(again()).rejects.toThrow(/stays here to try again\. Speech to text is not set up yet/);
  services.settings.update({ routing: { stt: 'off' } });
  await expect(again()).rejects.toThrow(/stays here to try again\. Speech to text is turned off/);
});

test.each<[MediaAnswer, string]>([
  ['reset', 'could not reach the transcription service'],
  [{ json: { text: '' } }, 'the transcription returned no usable text'],
])(
  'what may have been billed is sent neither by a retry nor by the turn that reads the line (%#)',
  async (answer, why) => {
    const { services, service, dictate, idle } = await dictating();
    const provider = await service();
    provider.answer(transcriptions, answer);
    const { attachments } = await dictate();
    await idle();
    await services.attachmentTexts.prepare(attachments);
    expect([provider.posts.length, services.attachmentTexts.text(attachments[0]!)]).toEqual([
      1,
      { note: `no transcript – ${why}` },
    ]);
  },
);

test('a paid answer without words is not bought again by later turns', async () => {
  const { services, service, dictate, idle } = await dictating();
  const provider = await service();
  provider.answer(transcriptions, { json: { text: '' } });
  const { attachments } = await dictate();
  await idle();
  services.clock.advance(60 * minuteMs);
  await services.attachmentTexts.prepare(attachments);
  expect(provider.posts).toHaveLength(1);
});

test('a voice note that a stop cut off between two unbilled tries is heard at the next start', async () => {
  const { services, service, dictate, idle, now } = await dictating();
  const provider = await service();
  provider.answer(transcriptions, { status: 429 });
  services.voiceNotes.stop();
  const waiting = gate();
  services.voiceNotes = new VoiceNoteTranscripts(services, { set: waiting.open, clear() {} });
  const line = await dictate();
  await waiting.wait;
  services.voiceNotes.stop();
  services.voiceNotes = new VoiceNoteTranscripts(services);
  services.voiceNotes.resume();
  await idle();
  expect([now(line)?.body, now(line)?.meta.dictation?.failed]).toEqual(['Hello there.', undefined]);
});

test('what the person typed meanwhile stays', async () => {
  const { services, service, dictate, idle, now } = await dictating();
  await service();
  const line = await dictate();
  editMessage(services, line, 'Never mind.', humanId);
  await idle();
  expect([now(line)?.body, now(line)?.meta.dictation]).toEqual(['Never mind.', undefined]);
});

test('a quick task from a recording is named by its first sentence', async () => {
  const { services, service, record, idle } = await dictating();
  const notes = 'Order 2.5 kg of tea. Ask Ben which.';
  (await service()).answer(transcriptions, { json: { text: notes } });
  const { task } = quickTask(services, { text: '', attachments: [attachmentOf(await record())] }, humanId);
  await idle();
  expect(services.tasks.get(task.id)).toMatchObject({ title: 'Order 2.5 kg of tea.', notes });
});

test.each([
  ['however late', false],
  ['also after a stop in between', true],
])('what was said to the bubble is given to somebody once its words are there, %s', async (_, stops) => {
  const { services, service, record } = await dictating();
  const words = 'Water the plants.';
  (await service()).answer(transcriptions, { status: 429 }, { json: { text: words } });
  const waiting = gate();
  services.voiceNotes.stop();
  services.voiceNotes = new VoiceNoteTranscripts(services, {
    set: (next) => [waiting.open(), stops || setImmediate(next)],
    clear() {},
  });
  const attachments = [attachmentOf(await services.files.put(Buffer.from('a picture'), 'screen-1.png'))];
  attachments.push(attachmentOf(await record()));
  const { task } = quickTask(services, { text: '', attachments, origin: origins.float }, humanId);
  expect(task).toMatchObject({ title: 'note.wav', assigneeKind: 'team' });
  await waiting.wait;
  if (stops) {
    services.voiceNotes.stop();
    services.ownership.stop();
    services.voiceNotes = new VoiceNoteTranscripts(services);
    services.ownership = new Ownership(services);
  }
  const titles: string[] = [];
  services.bus.on('task.upserted', ({ title, assigneeKind }) => assigneeKind === 'agent' && titles.push(title));
  await services.ownership.place(task.id);
  expect(titles).toEqual([words]);
  // Else another PC would wait for it.
  expect(services.tasks.get(task.id)?.ledger.hearing).toBeUndefined();
});

test('what was said to the bubble waits for no hearing once somebody has typed it', async () => {
  const { services, service, record } = await dictating();
  (await service()).answer(transcriptions, { status: 429 });
  const waiting = gate();
  services.voiceNotes.stop();
  services.voiceNotes = new VoiceNoteTranscripts(services, { set: () => waiting.open(), clear() {} });
  const said = { text: '', attachments: [attachmentOf(await record())], origin: origins.float };
  const { id } = quickTask(services, said, humanId).task;
  const placed = services.ownership.place(id);
  await waiting.wait;
  services.tasks.update(id, { title: 'Water the plants.' }, humanId);
  await placed;
  expect(services.tasks.get(id)?.assigneeKind).toBe('agent');
});

test.each(['has heard it', 'is gone'])(
  'what another PC hears is given to nobody here before that PC %s',
  async (end) => {
    const { services } = await dictating();
    const pc = (status: 'online' | 'offline') => services.pcs.store.upsert(testDevice('zz_laptop', { status }));
    pc('online');
    const spoken = { title: 'note.wav', assigneeKind: 'team', createdBy: humanId } as const;
    const { id } = services.tasks.create(spoken, { hearing: 'zz_laptop' });
    const placed = async () => {
      await services.ownership.place(id);
      return services.tasks.get(id)?.assigneeKind;
    };
    expect(await placed()).toBe('team');
    if (end === 'is gone') pc('offline');
    else services.tasks.mutate(id, ({ ledger }) => void delete ledger.hearing);
    expect(await placed()).toBe('agent');
  },
);

test('an attached recording says why it has no transcript, and is tried again after a wait', async () => {
  const { services, service, record } = await dictating();
  const recording = attachmentOf(await record());
  const read = async (attachment = recording) => {
    await services.attachmentTexts.prepare([attachment]);
    const { text, note } = services.attachmentTexts.text(attachment);
    return text ?? note;
  };
  expect(await read()).toBe('no transcript – speech to text is not set up');
  (await service()).answer(transcriptions, { status: 429 });
  expect(await read({ ...recording, mime: 'audio/webm', size: 30 * mebibyte })).toContain('over 25 MB, too long');
  expect([await read(), await read()]).toEqual(
    Array(2).fill('no transcript – the transcription provider limit was reached. Try again later'),
  );
  services.clock.advance(minuteMs);
  expect(await read()).toBe('Hello there.');
});
