import { languageTag } from '../../../../common/dictation/language-tag.ts';
import { errorText } from '../../../../common/errors.ts';
import type { Sent } from '../../../../common/methods/methods.ts';
import type { Hearing } from '../../../../common/records/hearing.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { SerialQueue } from '../../../../common/serial-queue.ts';
import { audioLimits } from '../../../../common/sound/pcm.ts';
import { Resampler } from '../../../../common/sound/resampler.ts';
import { pcm16Wav, wavHead, wavHeadBytes } from '../../../../common/sound/wav.ts';
import { lastChars } from '../../../../common/text/cut-text.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { type HeldRecording, heldAttachment } from '../../data/files/held-recording.ts';
import { hasVoice, type Piece } from '../pieces/cutter.ts';
import { DictationCancelled, TakeNotTranscribed } from './take-errors.ts';
import type { JournalPiece, LeftTake, TakeJournal, WordsPlace } from './take-journal.ts';
import { joinTranscripts, type Transcript } from './transcript.ts';

export interface Cutter {
  push(pcm: Uint8Array): Piece | undefined;
  flush(): Piece | undefined;
  /** What the next piece begins with so far. */
  rest(): Uint8Array[];
}

export interface TakeOptions {
  language?: string;
  /** The chat whose last answer helps to recognise words. */
  chatId?: string;
  /** False: record only. */
  hear?: boolean;
  /** What the recording is said into: a chat, or the key of another place. */
  owner?: string;
  /** Where the next visit puts the words, should the page not live to do so. */
  place?: WordsPlace;
}

export interface TakeDeps {
  upload(recording: Blob, name: string): Promise<StoredFile>;
  transcribe(params: Sent<'voice.transcribe'>): Promise<Hearing>;
  now(): number;
  /** The error says only that the connection broke: nobody knows whether the runtime did its part. */
  lost?(error: unknown): boolean;
  offline?(): boolean;
  /** Uploads a recording that stays. */
  attach?(recording: Blob, name: string, owner?: string): Promise<Attachment>;
  /** Keeps a recording on this device until it can be uploaded, which is not before its take has landed. */
  hold?(recording: Blob, name: string, owner?: string, take?: string): Promise<HeldRecording>;
  /** Lets go of what it holds of a take. */
  drop?(take: string): Promise<void>;
  /** Speech recognition on the phone itself. */
  direct?: { ready(): boolean; hear(wav: Blob, language?: string): Promise<string | undefined> };
}

interface TakePiece extends JournalPiece {
  written?: Promise<unknown>;
  stored?: Promise<StoredFile>;
  error?: unknown;
  /** It got an answer, so it is not sent again by itself. */
  refused?: boolean;
  missedBy?: Hearing['by'];
}

/** What a piece came to, in order. */
export type HeardPiece = { ms: number; text: string } | { ms: number; error: string };

export interface KeptRecording {
  attachment: Attachment;
  lengthMs: number;
  error?: string;
}

export interface FinishedTake extends Transcript {
  kept: KeptRecording[];
  /** Why some of it gave neither words nor a recording. */
  lost?: string;
  /** Who wrote the words when the ChatGPT plan's dictation was not reachable. */
  missedBy?: Hearing['by'];
  /** Call it once the words are where the person sees them: until then the next visit brings them back. */
  landed(): Promise<void>;
}

export type KeptTake = Pick<FinishedTake, 'kept' | 'lost' | 'landed'>;

const bytesPerMs = (2 * audioLimits.sampleRate) / 1000;
/** Less than this by itself is a slip of the finger. */
const leastKeptMs = 1000;
const maxBeforeChars = 2000;
const journalEveryMs = 3000;
/** A full disk may never end a write. */
const longestWriteMs = 1000;
/** A line carries 20 files, and the person may have some others. */
const mostKept = 16;
const offlineText = 'The connection is down: the recording uploads once it is back.';
const failedText = 'The transcription failed.';

/** What one person says into one place, cut into pieces that are heard while they go on speaking. */
export class Take {
  readonly #pieces: TakePiece[] = [];
  readonly #queue = new SerialQueue();
  #encoder?: Resampler;
  #journaledAt = 0;
  #cancelled = false;
  /** Ends when all recordings that stay are stored. */
  #keeping?: Promise<unknown>;
  #lost?: string;
  startedAt: number;

  constructor(
    private readonly deps: TakeDeps,
    public options: TakeOptions,
    private readonly cutter?: Cutter,
    private readonly journal?: TakeJournal,
    private readonly onHeard: (pieces: HeardPiece[]) => void = () => {},
  ) {
    this.startedAt = deps.now();
  }

  /** Goes on with what an earlier page has recorded. */
  static left(deps: TakeDeps, options: TakeOptions, { journal, pieces, rest }: LeftTake): Take {
    const take = new Take(deps, options, undefined, journal);
    take.startedAt = journal.head.at;
    take.#pieces.push(...pieces);
    if (rest) take.#add({ pcm: [rest], ms: rest.length / bytesPerMs });
    return take;
  }

  push(samples: Float32Array, sampleRate: number): void {
    if (this.#encoder?.inputRate !== sampleRate) {
      this.#cut(this.#encoder?.flush());
      this.#encoder = new Resampler(sampleRate, undefined, { lowPass: true });
    }
    this.#cut(this.#encoder.push(samples));
    if (this.deps.now() - this.#journaledAt >= journalEveryMs) this.save();
  }

  /** Everything that was said so far outlives the page. */
  save(): void {
    this.#journaledAt = this.deps.now();
    void this.#write();
  }

  end(): void {
    this.#cut(this.#encoder?.flush());
    const rest = this.cutter?.flush();
    if (rest) this.#add(rest);
  }

  cancel(): void {
    this.#cancelled = true;
    this.journal?.cancel();
    void this.#discard();
  }

  /** Another take was started. What this one holds waits in the page's store. */
  leave(): void {
    this.#cancelled = true;
    void this.journal?.leave();
  }

  /** The words of all pieces. What gave none is kept as a recording. */
  async finish(): Promise<FinishedTake> {
    await this.#hear();
    if (this.#cancelled) throw new DictationCancelled();
    const transcript = joinTranscripts(this.#pieces.flatMap(({ heard }) => heard ?? []));
    const missing = this.#pieces.filter(({ heard }) => !heard);
    const isWorthKeeping = transcript.text !== '' || lengthOf(missing) >= leastKeptMs;
    const kept = isWorthKeeping ? await this.#keep(missing) : [];
    if (this.#cancelled) throw new DictationCancelled();
    const landed = async () => this.journal?.forget();
    const lost = this.#lost;
    if (!transcript.text && missing.length > 0)
      throw new TakeNotTranscribed(textOf(missing[0]?.error), { kept, lost, landed });
    const missedBy = transcript.text ? this.#pieces.find((piece) => piece.missedBy)?.missedBy : undefined;
    return { ...transcript, kept, lost, missedBy, landed };
  }

  /** The recordings of all that was said. */
  async keep(): Promise<KeptTake> {
    const kept = lengthOf(this.#pieces) >= leastKeptMs ? await this.#keep(this.#pieces) : [];
    return { kept, lost: this.#lost, landed: async () => this.journal?.forget() };
  }

  #cut(pcm = new Uint8Array()): void {
    const piece = this.cutter?.push(pcm);
    if (!piece) return;
    this.#add(piece);
    if (this.options.hear !== false) void this.#hear();
  }

  #add({ pcm, ms }: Piece): void {
    const blob = new Blob([pcm16Wav(pcm)], { type: 'audio/wav' });
    const number = (this.#pieces.at(-1)?.number ?? 0) + 1;
    const piece: TakePiece = {
      number,
      name: recordingName(this.startedAt, number),
      ms,
      voiceless: !hasVoice(pcm),
      blob,
    };
    const record = { ...piece };
    this.#pieces.push(piece);
    // A long take must not fill the memory: what is written is read again when it is needed.
    piece.written = this.#write(record).then((written) => written && delete piece.blob);
    const isHeardThere = this.options.hear !== false && !piece.voiceless && !this.deps.direct?.ready();
    if (isHeardThere && !this.deps.offline?.()) this.#upload(piece).catch(() => {});
  }

  async #write(piece?: JournalPiece): Promise<boolean> {
    return (await this.journal?.write(this.cutter?.rest() ?? [], piece)) ?? false;
  }

  /** What the connection has kept from being heard is tried again with every later piece, and at the end. */
  #hear(): Promise<void> {
    return this.#queue.run(async () => {
      for (const piece of this.#pieces) {
        if (this.#cancelled || piece.heard || piece.refused) continue;
        await this.#hearPiece(piece);
        this.onHeard(this.#pieces.flatMap(heardPiece));
      }
    });
  }

  async #hearPiece(piece: TakePiece): Promise<void> {
    try {
      const heard = piece.voiceless ? { text: '' } : ((await this.#hearHere(piece)) ?? (await this.#hearThere(piece)));
      piece.heard = heard;
      delete piece.error;
      delete piece.stored;
      delete piece.blob;
      const { number, name, ms, voiceless } = piece;
      if (!this.#cancelled) void this.#write({ number, name, ms, voiceless, heard });
    } catch (error) {
      piece.error = error;
      piece.refused = !this.deps.offline?.() && !this.deps.lost?.(error);
    }
  }

  /** Nothing where the phone finds no words in a voice: it may know another language only. */
  async #hearHere(piece: TakePiece): Promise<Transcript | undefined> {
    const { direct } = this.deps;
    const recording = direct?.ready() && (await this.#blob(piece));
    const text = recording ? await direct?.hear(recording, languageTag(this.options.language)) : undefined;
    return text ? { text } : undefined;
  }

  async #hearThere(piece: TakePiece): Promise<Transcript> {
    if (this.deps.offline?.()) throw new Error(offlineText);
    // The runtime knows a recording by its content: asked again after a lost answer, it does not hear it twice.
    const { text, marks, planMissed, by } = await this.#ask(piece).catch((error) => {
      if (!this.deps.lost?.(error)) throw error;
      delete piece.stored;
      return this.#ask(piece);
    });
    if (planMissed && by !== 'plan') piece.missedBy = by;
    return { text, ...(marks?.length && { marks: { uncertain: marks } }) };
  }

  async #ask(piece: TakePiece): Promise<Hearing> {
    const { id: fileId } = await this.#upload(piece);
    const earlier = this.#pieces.slice(0, this.#pieces.indexOf(piece)).flatMap(({ heard }) => heard ?? []);
    return this.deps.transcribe({
      fileId,
      language: languageTag(this.options.language),
      chatId: this.options.chatId,
      before: lastChars(joinTranscripts(earlier).text, maxBeforeChars) || undefined,
      unasked: true,
    });
  }

  #upload(piece: TakePiece): Promise<StoredFile> {
    // A page that died before it was written would leave a shorter piece, and that would be paid for again.
    piece.stored ??= waitAtMost(longestWriteMs, Promise.resolve(piece.written))
      .then(() => this.#blob(piece))
      .then((recording) => this.deps.upload(recording, piece.name))
      .catch((error) => {
        delete piece.stored;
        throw error;
      });
    return piece.stored;
  }

  async #blob(piece: TakePiece): Promise<Blob> {
    const recording = piece.blob ?? (await this.journal?.blob(piece.number));
    if (!recording) throw new Error('The recording is gone.');
    return recording;
  }

  async #discard(): Promise<void> {
    await this.#keeping;
    if (this.journal) await this.deps.drop?.(this.journal.head.id);
    await this.journal?.forget();
  }

  #keep(pieces: readonly TakePiece[]): Promise<KeptRecording[]> {
    const keeping = this.#store(pieces);
    this.#keeping = keeping.catch(() => {});
    return keeping;
  }

  async #store(pieces: readonly TakePiece[]): Promise<KeptRecording[]> {
    const recordings = pieces.length > mostKept ? await this.#joined(pieces) : pieces;
    const kept = await Promise.all(
      recordings.map(async (piece) => {
        const attachment = await this.#attachment(piece).catch((error) => this.#lose(error));
        const error = piece.error ? { error: textOf(piece.error) } : undefined;
        return attachment && { attachment, lengthMs: piece.ms, ...error };
      }),
    );
    return kept.filter((recording) => recording !== undefined);
  }

  async #joined(pieces: readonly TakePiece[]): Promise<TakePiece[]> {
    const read = await Promise.all(
      pieces.map((piece) =>
        this.#blob(piece).then(
          (blob) => ({ ...piece, blob }),
          (error) => this.#lose(error),
        ),
      ),
    );
    return joinRecordings(read.filter((piece) => piece !== undefined));
  }

  #lose(error: unknown): undefined {
    this.#lost = textOf(error);
  }

  /** The runtime forgets a recording that it has heard, so one whose answer was lost stays on this device too. */
  async #attachment(piece: TakePiece): Promise<Attachment | undefined> {
    const { attach, hold, offline } = this.deps;
    const recording = await this.#blob(piece);
    const answered = !piece.error || piece.refused;
    const attached = answered && !offline?.() && attach?.(recording, piece.name, this.options.owner);
    const stored = attached ? await attached.catch(() => undefined) : undefined;
    if (stored) return stored;
    const held = await hold?.(recording, piece.name, this.options.owner, this.journal?.head.id);
    return held && heldAttachment(held);
  }
}

function lengthOf(pieces: readonly { ms: number }[]): number {
  return pieces.reduce((sum, { ms }) => sum + ms, 0);
}

function heardPiece({ ms, heard, error }: TakePiece): HeardPiece[] {
  if (heard) return [{ ms, text: heard.text }];
  return error ? [{ ms, error: textOf(error) }] : [];
}

function textOf(error: unknown): string {
  return error ? errorText(error) || failedText : failedText;
}

/** An upload takes 20 MB, which is a little more. */
const longestMs = 10 * minuteMs;

/** Makes few recordings of many. All are WAV files with the same rate. */
function joinRecordings<Recording extends { ms: number; blob: Blob }>(pieces: readonly Recording[]) {
  const groups: Recording[][] = [];
  let ms = 0;
  for (const piece of pieces) {
    ms += piece.ms;
    const group = groups.at(-1);
    if (group && ms <= longestMs) group.push(piece);
    else {
      groups.push([piece]);
      ms = piece.ms;
    }
  }
  return groups.flatMap((group) => {
    const [first] = group;
    if (!first || group.length === 1) return group;
    const sounds = group.map(({ blob }) => blob.slice(wavHeadBytes));
    const head = wavHead(sounds.reduce((sum, { size }) => sum + size, 0));
    return {
      ...first,
      stored: undefined,
      ms: lengthOf(group),
      blob: new Blob([head, ...sounds], { type: first.blob.type }),
    };
  });
}

/** In local time. From the second piece on, the number follows. */
function recordingName(startedAt: number, piece: number): string {
  const time = new Date(startedAt);
  const two = (value: number) => String(value).padStart(2, '0');
  const day = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join('-');
  const number = piece > 1 ? ` (${piece})` : '';
  return `Dictation ${day} ${two(time.getHours())}-${two(time.getMinutes())}${number}.wav`;
}
