import { signal } from '@preact/signals';
import { languageTag } from '../../../../common/dictation/language-tag.ts';
import type { Hearing } from '../../../../common/records/hearing.ts';
import type { OnSamples } from '../../../../common/sound/open-capture.ts';
import { soundLevel } from '../../../../common/sound/sound-level.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { PieceCutter } from '../pieces/cutter.ts';
import { LevelHistory, meterLevel } from '../sound/levels.ts';
import { takesRunning } from '../voice-state.ts';
import {
  type Cutter,
  type FinishedTake,
  type HeardPiece,
  type KeptTake,
  Take,
  type TakeDeps,
  type TakeOptions,
} from './take.ts';
import { DictationCancelled } from './take-errors.ts';
import { beginJournal, type LeftTake } from './take-journal.ts';
import type { Transcript } from './transcript.ts';

export interface TakeManagerDeps extends TakeDeps {
  /** Why nothing can be recorded here. */
  problem(): string | undefined;
  /** `onLost` hears that the sound has ended for good. */
  openMicrophone(onSamples: OnSamples, onLost: (error: unknown) => void): Promise<{ close(): void }>;
  cutter?(): Cutter;
  notice?(notice: { title: string; body: string }): void;
}

interface FinishOptions {
  chatId?: string;
  /** Nobody wants the words any more. */
  signal?: AbortSignal;
}

interface Current {
  take: Take;
  input?: { close(): void };
  onEnded?(): void;
}

/** How loud the voice was lately. */
export const dictationLevels = new LevelHistory(48);

/** Records one take at a time. */
export class TakeManager {
  /** What the take shown by `heardPieces` was started with. */
  heardSource?: TakeOptions;
  readonly heardPieces = signal<HeardPiece[]>([]);
  #starts = 0;
  #current?: Current;

  constructor(private readonly deps: TakeManagerDeps) {}

  get active(): boolean {
    return this.#current !== undefined;
  }

  /** `onEnded` hears that no sound comes any more: another take was started, or no microphone is left. */
  async start(onEnded?: () => void, options: TakeOptions = {}): Promise<void> {
    this.#replace();
    const start = ++this.#starts;
    const problem = this.deps.problem();
    if (problem) throw new Error(problem);
    const journal = options.place && beginJournal(options.place, this.deps.now());
    const cutter = this.deps.cutter?.() ?? new PieceCutter();
    const take = new Take(this.deps, { ...options }, cutter, journal, (pieces) => {
      if (this.heardSource === take.options) this.heardPieces.value = pieces;
    });
    const current: Current = { take, onEnded };
    this.#current = current;
    takesRunning.value++;
    this.heardSource = take.options;
    this.heardPieces.value = [];
    dictationLevels.clear();
    const isCurrent = () => this.#current === current && start === this.#starts;
    try {
      const input = await this.deps.openMicrophone(
        (samples, sampleRate) => {
          if (this.#current !== current) return;
          dictationLevels.push(meterLevel(soundLevel(samples)));
          take.push(samples, sampleRate);
        },
        () => isCurrent() && onEnded?.(),
      );
      if (!isCurrent()) {
        input.close();
        throw new DictationCancelled();
      }
      current.input = input;
      take.startedAt = this.deps.now();
    } catch (error) {
      if (!isCurrent()) throw new DictationCancelled();
      this.cancel();
      throw error;
    }
  }

  /** Ends the take. Its words come once all of it has been heard, or its recordings in their place. */
  async finish(language?: string, { chatId, signal: stop }: FinishOptions = {}): Promise<FinishedTake> {
    const take = this.#stop();
    if (!take) return { text: '', kept: [], landed: async () => {} };
    Object.assign(take.options, language && { language }, chatId && { chatId });
    return this.#wordsOf(take, stop);
  }

  /** What an earlier page has recorded, and did not live to hand over. */
  finishLeft(left: LeftTake, options: TakeOptions, stop?: AbortSignal): Promise<FinishedTake> {
    return this.#wordsOf(Take.left(this.deps, options, left), stop);
  }

  /** Ends the take without its words. */
  async keep(): Promise<KeptTake> {
    return (await this.#stop()?.keep()) ?? { kept: [], landed: async () => {} };
  }

  /** Hears one recording that the runtime has, because the person asks for it. */
  async hear(fileId: string, { language, chatId }: Pick<TakeOptions, 'language' | 'chatId'> = {}): Promise<Transcript> {
    const { text, marks } = await this.deps.transcribe({ fileId, language: languageTag(language), chatId });
    return { text, ...(marks?.length && { marks: { uncertain: marks } }) };
  }

  /** Nothing of the take stays. */
  cancel(): void {
    this.#starts++;
    this.#close()?.cancel();
  }

  /** The page may be going. */
  save(): void {
    this.#current?.take.save();
  }

  async #wordsOf(take: Take, stop?: AbortSignal): Promise<FinishedTake> {
    stop?.addEventListener('abort', () => take.cancel());
    const finished = await take.finish();
    const by = finished.missedBy;
    if (by) this.deps.notice?.({ title: 'ChatGPT dictation was not reachable', body: writtenBy(by) });
    return finished;
  }

  /** The earlier take stays in the page's store, for whoever takes it up from there. */
  #replace(): void {
    const replaced = this.#current;
    if (!replaced) return;
    this.#stop()?.leave();
    replaced.onEnded?.();
  }

  #stop(): Take | undefined {
    const take = this.#close();
    take?.end();
    return take;
  }

  #close(): Take | undefined {
    const current = this.#current;
    if (!current) return undefined;
    this.#current = undefined;
    takesRunning.value--;
    current.input?.close();
    return current.take;
  }
}

function writtenBy(by: Hearing['by']): string {
  if (by === 'service') return 'The transcription service wrote it.';
  if (by === 'local') return pcText("This PC's speech model wrote it; unsure words are highlighted.");
  return 'A listening model wrote it; unsure words are highlighted.';
}
