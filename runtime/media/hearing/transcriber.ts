import { attempt } from '../../../common/attempt.ts';
import { readDictationMarks } from '../../../common/dictation/read-dictation-marks.ts';
import type { Hearing, LocalSpeechModels, SpokenAudio } from '../../../common/records/hearing.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { SharedWork } from '../../../common/shared-work.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import type { PullOptions } from '../speech/install/model-pulls.ts';
import type { SpeakRequest } from '../speech/local-speech.ts';
import { hearOnce } from './hear-once.ts';
import { noUsableText } from './hearing-errors.ts';
import type { HearingOptions } from './hearing-job.ts';
import { cachedTranscript, withPartialNote } from './stored-transcript.ts';
import type { SttState } from './stt-ways.ts';
import { sttState, sttWays } from './stt-ways.ts';

const freshMs = 5 * minuteMs;
/** A page that lost the answer asks again when its link is back, and nothing is heard or paid twice. */
const keptMs = dayMs;

/** Speech to text. A recording is heard once: its transcript is stored with the file. */
export class Transcriber {
  readonly #hearings = new SharedWork<Hearing>();
  /** Files wait for each other. A dictation waits for nothing. */
  readonly #fileQueue = new SerialQueue();

  constructor(private readonly services: Services) {}

  state(): SttState {
    return attempt(() => sttState(this.services)) ?? 'missing';
  }

  async hearFile(fileId: string, options: HearingOptions): Promise<Hearing> {
    const stored = cachedTranscript(this.services.db, fileId);
    if (stored) return shapeHearing({ text: stored }, options);
    const hear = () => hearOnce(this.services, fileId, options);
    const job = options.purpose === 'file' ? () => this.#fileQueue.run(hear) : hear;
    return shapeHearing(await this.#hearings.run(fileId, job), options);
  }

  /** Hears a dictation, whose recording is then no longer needed. */
  async transcribe({ fileId, ...options }: { fileId: string } & Omit<HearingOptions, 'purpose'>): Promise<Hearing> {
    const isAmongPeople = options.live === true && this.#isOfPeople(options.chatId);
    try {
      const hearing = await this.hearFile(fileId, { ...options, purpose: 'dictation' });
      if (!isAmongPeople) attempt(() => this.#release(fileId, keptMs));
      return hearing;
    } finally {
      // They have heard each other: nobody needs the sound, also when nothing could write it down.
      if (isAmongPeople) attempt(() => this.#release(fileId, minuteMs));
    }
  }

  /** Loads this PC's model ahead of a call. */
  async warm(): Promise<void> {
    if (!sttWays(this.services).includes('local')) return;
    await this.services.localSpeech.warmHearing().catch(() => {});
  }

  async localModels(): Promise<LocalSpeechModels> {
    return this.services.localSpeech.models();
  }

  async pullLocal(modelId: string, options?: PullOptions): Promise<{ ok: true }> {
    return this.services.localSpeech.pull(modelId, options);
  }

  async speak(request: SpeakRequest): Promise<SpokenAudio> {
    return this.services.localSpeech.speak(request);
  }

  #isOfPeople(chatId = ''): boolean {
    const { chats } = this.services;
    return chats.get(chatId) !== undefined && !chats.members(chatId).some(({ kind }) => kind === 'agent');
  }

  #release(fileId: string, afterMs: number): void {
    const { files, clock } = this.services;
    const file = files.get(fileId);
    if (file && clock.now() - file.createdAt <= freshMs) files.reclaim([fileId], clock.now() + afterMs);
  }
}

function shapeHearing(hearing: Hearing, { purpose, live }: HearingOptions): Hearing {
  const { text, marks } = readDictationMarks(hearing.text);
  if (purpose === 'dictation')
    return { ...hearing, text, ...(!live && marks?.uncertain && { marks: marks.uncertain }) };
  if (!text.trim()) throw noUsableText();
  const { partial, ...rest } = hearing;
  return { ...rest, text: withPartialNote(text, partial) };
}
