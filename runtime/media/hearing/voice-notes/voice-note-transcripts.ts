import { existsSync } from 'node:fs';
import { backoffDelay, backoffTable } from '../../../../common/backoff.ts';
import { maxBodyLength } from '../../../../common/chats/line-limits.ts';
import { isPersonTextLine } from '../../../../common/chats/line-rules.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { deferred } from '../../../../common/deferred.ts';
import { normalizeMarks } from '../../../../common/dictation/marks.ts';
import { errorText, OstrelError } from '../../../../common/errors.ts';
import { systemId } from '../../../../common/ids.ts';
import { keepNewest } from '../../../../common/keep-newest.ts';
import { origins } from '../../../../common/origin.ts';
import { textPortion } from '../../../../common/portion.ts';
import type { Hearing } from '../../../../common/records/hearing.ts';
import type { Attachment, Message } from '../../../../common/records/message.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../../common/time/timers.ts';
import { publishMessage } from '../../../org/chats/lines/publish-line.ts';
import type { Services } from '../../../services.ts';
import { cameFromElsewhere } from '../../../storage/arrived.ts';
import { isAudioOrVideo } from '../../facts/file-types.ts';
import { hearerElsewhere, hearingRetryable, mayBeBilled, noUsableText, worded } from '../hearing-errors.ts';

const maxRetries = 5;
const mostTasks = 200;
/** The place of their ids, until their hearing has ended. */
const unheardTasks = 'unheard-tasks';
/** Where somebody may say a task. */
const quickSources = new Set<string | undefined>(
  [origins.intake, origins.phone, origins.float].map(({ source }) => source),
);
/** After a restart, an older voice note only gets its mark. */
const resumeWithinMs = dayMs;

type Outcome = 'written' | 'later' | 'failed' | { elsewhere: string };

interface VoiceNote {
  key: string;
  fileId: string;
  chatId?: string;
  /** The person wants it heard, whatever was billed before. */
  asked?: boolean;
  /** They let it be heard elsewhere, though whoever it is for works at home. */
  elsewhere?: boolean;
  /** Says whether the words were written. */
  write(words: Hearing): boolean;
  /** Runs when the hearing has failed for good. */
  unheard?(elsewhere?: string): void;
  /** Hears why a try gave no words. */
  missed?(error: unknown): void;
}

/** Hears a message or a quick task that is only a recording, and writes the words into it. */
export class VoiceNoteTranscripts {
  readonly #running = new Set<string>();
  /** Of tasks that are only a recording, also when it has ended. */
  readonly #tasks = new Map<string, Promise<unknown>>();
  /** Of those, what ends the wait once somebody has typed the words. */
  readonly #typed = new Map<string, (task: Task) => void>();
  readonly #waits = new Set<unknown>();
  readonly #subscriptions: (() => void)[];
  #stopped = false;

  constructor(
    private readonly services: Services,
    private readonly timers: Timers = unrefTimers,
  ) {
    this.#subscriptions = [
      services.bus.on('message.created', (line) => this.#onMessage(line)),
      // A new task is heard where it was made.
      services.bus.on('task.upserted', (task) => {
        this.#typed.get(task.id)?.(task);
        if (!cameFromElsewhere(task)) this.#onTask(task);
      }),
    ];
  }

  busy(): boolean {
    return this.#running.size > 0;
  }

  /**
   * Ends when the words of a task that is only a recording stand in it, heard or typed, or nobody could hear it; at once for any
   * other.
   */
  async heard(taskId: string): Promise<void> {
    // By then a new task has begun to be heard.
    await undefined;
    // One that a stop cut off is begun anew, once.
    if (!this.#tasks.has(taskId) && this.services.kv.delete(unheardTasks, taskId)) this.#hearTask(taskId);
    await this.#tasks.get(taskId);
    const { tasks, pcs } = this.services;
    const { hearing } = tasks.repo.get(taskId)?.ledger ?? {};
    if (this.#stopped || hearing === undefined || !pcs.isThisPc(hearing)) return;
    tasks.emit(tasks.mutate(taskId, ({ ledger }) => void delete ledger.hearing));
  }

  /** That PC says so once the words are there, or nobody could hear them. */
  isHeardElsewhere({ ledger: { hearing } }: Pick<Task, 'ledger'>): boolean {
    const { pcs } = this.services;
    return hearing !== undefined && !pcs.isThisPc(hearing) && pcs.store.get(hearing)?.status === 'online';
  }

  /** One more try for a line that was given up. Says whether its words were written, and why not where that is known. */
  async retry(line: Message, elsewhere = false): Promise<{ heard: boolean; why?: string }> {
    const file = line.attachments.find(({ fileId }) => fileId === line.meta.dictation?.fileId);
    if (!file || !isAudioOrVideo(file.mime) || line.body.trim()) return { heard: false };
    let why: string | undefined;
    const missed = (error: unknown) => (why = worded(error).message);
    const heard = await this.#hear({ ...this.#noteOf(line, file), asked: true, elsewhere, missed }, 0);
    return { heard, why };
  }

  /** At start, for the hearings that a stop cut off. The mark comes first: a recording is never tried at every start. */
  resume(): void {
    const { chats, clock, kv } = this.services;
    kv.deleteOlder(unheardTasks, clock.now() - resumeWithinMs);
    for (const line of chats.messageStore.unheardVoiceNotes()) {
      const file = this.#recordingOf(line);
      if (!file) continue;
      markUnheard(this.services, line.id, file.fileId);
      if (Math.abs(clock.now() - line.createdAt) <= resumeWithinMs) void this.#hear(this.#noteOf(line, file), 0);
    }
  }

  stop(): void {
    this.#stopped = true;
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    for (const wait of this.#waits) this.timers.clear(wait);
  }

  #onMessage(line: Message): void {
    const file = this.#recordingOf(line);
    if (!file) return;
    void this.#hear({
      ...this.#noteOf(line, file),
      unheard: (elsewhere) => markUnheard(this.services, line.id, file.fileId, elsewhere),
    });
  }

  #onTask({ id, origin, rev, notes }: TaskView): void {
    const isNew = quickSources.has(origin?.source) && rev === 0 && !notes && !this.#tasks.has(id);
    if (!isNew || !this.#hearTask(id)) return;
    const { kv, clock } = this.services;
    kv.set(unheardTasks, id, true, clock.now());
    void this.#tasks.get(id)?.then(() => this.#stopped || kv.delete(unheardTasks, id));
  }

  /** False when it is not only a recording. */
  #hearTask(id: string): boolean {
    const task = this.services.tasks.repo.get(id);
    const file = task?.files?.find(({ mime }) => isAudioOrVideo(mime));
    if (!task || !file || !isNamedAfter(task, file.name)) return false;
    const write = (words: Hearing) => writeTitle(this.services, id, file.name, words);
    const typed = deferred<void>();
    this.#typed.set(id, (now) => !isNamedAfter(now, file.name) && typed.resolve());
    const heard = this.#hear({ key: `t:${id}`, fileId: file.fileId, write });
    const ended = Promise.race([heard, typed.promise]).finally(() => this.#typed.delete(id));
    keepNewest(this.#tasks.set(id, ended), mostTasks);
    return true;
  }

  /** A recording that is not on this disk is heard on the PC it comes from. */
  #recordingOf(line: Message): Attachment | undefined {
    if (!isPersonTextLine(line) || line.state !== 'final' || line.body.trim()) return undefined;
    const file = line.attachments.find(({ mime }) => isAudioOrVideo(mime));
    return file && existsSync(this.services.files.path(file.fileId)) ? file : undefined;
  }

  #noteOf({ id, conversationId }: Message, { fileId }: Attachment): VoiceNote {
    const write = (words: Hearing) => writeBody(this.services, id, fileId, words);
    return { key: `m:${id}`, fileId, chatId: conversationId, write };
  }

  async #hear(note: VoiceNote, retries = maxRetries): Promise<boolean> {
    if (this.#running.has(note.key)) return false;
    this.#running.add(note.key);
    let outcome = await this.#attempt(note);
    for (let retry = 1; outcome === 'later' && retry <= retries; retry++) {
      await this.#wait(backoffDelay(retry, backoffTable.work));
      outcome = await this.#attempt(note);
    }
    this.#running.delete(note.key);
    try {
      if (outcome !== 'written' && !this.#stopped)
        note.unheard?.(typeof outcome === 'object' ? outcome.elsewhere : undefined);
    } catch (error) {
      this.services.log.debug('dictation end not marked', { error: firstChars(errorText(error), 120) });
    }
    return outcome === 'written';
  }

  async #attempt({ fileId, chatId, asked, elsewhere, write, missed }: VoiceNote): Promise<Outcome> {
    const { files, stt, attachmentTexts, log } = this.services;
    try {
      // Waiting here also lets everybody learn of a new line before it changes.
      if (!existsSync(await files.local(fileId))) return 'failed';
      // Whoever asks for it is told what is missing.
      if (!asked && stt.state() !== 'ready') return 'failed';
      const words = await stt.hearFile(fileId, { purpose: 'dictation', chatId, unasked: !asked, elsewhere });
      if (words.text.trim()) return !this.#stopped && write(words) ? 'written' : 'failed';
      attachmentTexts.recordings.rememberFailure(fileId, noUsableText());
      missed?.(noUsableText());
      return 'failed';
    } catch (error) {
      missed?.(error);
      const other = hearerElsewhere(error);
      if (other) return { elsewhere: other };
      if (hearingRetryable(error)) return this.#stopped ? 'failed' : 'later';
      // The turn that now reads the line is told why it has no words.
      if (mayBeBilled(error)) attachmentTexts.recordings.rememberFailure(fileId, error);
      log.debug('dictation not transcribed', { fileId, error: error instanceof OstrelError ? error.code : 'failed' });
      return 'failed';
    }
  }

  #wait(ms: number): Promise<void> {
    return new Promise((resolve) => {
      const wait = this.timers.set(() => {
        this.#waits.delete(wait);
        resolve();
      }, ms);
      this.#waits.add(wait);
    });
  }
}

const maxNotesChars = 50_000;
const restNoteChars = 200;
const maxTitleChars = 120;

/** Fills a voice note's body, unless the person has typed one meanwhile. Says whether it did. */
export function writeBody(services: Services, messageId: string, fileId: string, { text, marks }: Hearing): boolean {
  const line = services.chats.messageStore.get(messageId);
  if (!line || line.body.trim()) return false;
  const body = spokenPortion(text, maxBodyLength);
  const meta = { ...line.meta, dictation: { fileId }, marks: normalizeMarks(body, { uncertain: marks }) };
  save(services, { ...line, body, meta: dropUndefined(meta) });
  return true;
}

/** `elsewhere`: who could hear it if the person lets it leave home. */
function markUnheard(services: Services, messageId: string, fileId: string, elsewhere?: string): void {
  const line = services.chats.messageStore.get(messageId);
  if (!line || line.body.trim() || line.meta.dictation) return;
  save(services, {
    ...line,
    meta: { ...line.meta, dictation: dropUndefined({ fileId, failed: true as const, elsewhere }) },
  });
}

/** A quick task without text is named after its file. */
function isNamedAfter({ title, notes }: Pick<Task, 'title' | 'notes'>, fileName: string): boolean {
  return !notes && title === firstChars(fileName, maxTitleChars);
}

function writeTitle({ tasks, log }: Services, taskId: string, fileName: string, { text }: Hearing): boolean {
  const task = tasks.repo.get(taskId);
  if (!task || !isNamedAfter(task, fileName)) return false;
  const notes = spokenPortion(text.trim(), maxNotesChars);
  const [sentence = notes] = notes.split(/(?<=[.!?])\s|[\r\n]/, 1);
  try {
    tasks.update(taskId, { title: firstChars(sentence, maxTitleChars), notes }, systemId);
    return true;
  } catch (error) {
    log.debug('dictated task not renamed', { taskId, error: firstChars(errorText(error), 120) });
    return false;
  }
}

/** Two hours of talk are longer than a line may be. */
function spokenPortion(text: string, max: number): string {
  if (text.length <= max) return text;
  return textPortion(text, max - restNoteChars, (left) => `${left} more characters were said: the recording has them`);
}

function save(services: Services, line: Message): void {
  services.chats.messageStore.update(line);
  publishMessage(services, line, 'message.updated');
}
