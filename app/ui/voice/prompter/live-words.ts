import { useEffect, useState } from 'preact/hooks';
import { PauseMeter } from '../../../../common/sound/pause-meter.ts';
import { pcm16ToFloat } from '../../../../common/sound/pcm.ts';
import { soundLevel } from '../../../../common/sound/sound-level.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { uploadFile } from '../../data/files/upload-file.ts';
import { settingsValue } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import type { Piece } from '../pieces/cutter.ts';
import { type Block, lengthOf } from '../pieces/sound-blocks.ts';
import { openMicrophone } from '../sound/open-microphone.ts';
import { DictationCancelled } from '../takes/take-errors.ts';
import { TakeManager } from '../takes/take-manager.ts';
import { dictationProblem, voiceProblem } from '../takes/voice-problem.ts';
import { wordsPerMinute } from './speaking-pace.ts';

export interface LiveWords {
  /** What was heard so far. */
  text: string;
  /** The speaker's pace. */
  wpm?: number;
  /** Why no more is heard. */
  note?: string;
}

const nothingHeard: LiveWords = { text: '' };
const startFailed = 'Live words are not available for this recording.';

/** Listens along with a recording that is being made. */
export function useLiveWords(stream: MediaStream | undefined, on: boolean, chatId?: string): LiveWords {
  const [words, setWords] = useState(nothingHeard);
  useEffect(() => {
    setWords(nothingHeard);
    return on && stream ? listenAlong(stream, setWords, chatId) : undefined;
  }, [stream, on, chatId]);
  return words;
}

/** Gives the function that ends it. The stream belongs to the recording, and stays as it is. */
function listenAlong(stream: MediaStream, onWords: (words: LiveWords) => void, chatId?: string): () => void {
  const problem = voiceProblem();
  if (problem) {
    onWords({ text: '', note: problem });
    return () => {};
  }
  const take = new TakeManager({
    problem: dictationProblem,
    openMicrophone: (onSamples) => openMicrophone(stream, onSamples, { sampleRate: 16_000, blockMs: 32 }),
    upload: uploadFile,
    transcribe: (params) => rpc.call('voice.transcribe', { ...params, live: true }),
    now: Date.now,
    cutter: () => new SpeechPieceCutter(() => take.heardPieces.peek().length),
  });
  const unfollow = take.heardPieces.subscribe((pieces) => {
    const failed = pieces.find((piece) => 'error' in piece);
    const texts = pieces.map((piece) => ('text' in piece ? piece.text.trim() : ''));
    onWords({ text: presentTexts(texts).join(' '), wpm: wordsPerMinute(pieces), note: failed?.error });
    if (failed) end();
  });
  function end(): void {
    unfollow();
    take.cancel();
  }
  take.start(undefined, { language: settingsValue.peek()?.profile.language, chatId }).catch((error) => {
    if (!(error instanceof DictationCancelled)) onWords({ text: '', note: startFailed });
  });
  return end;
}

/** 16-bit samples, 16,000 a second. */
const bytesPerMs = 32;
const pause = { afterMs: 1500, quietMs: 200 } as const;
const forced = { afterMs: 3500, searchMs: 800 } as const;
const leadInMs = 200;
const leastVoicedMs = 150;
/** Words that come half a minute late help nobody, and a slow recogniser must not fall ever further behind. */
const mostWaiting = 8;

/** Cuts speech into pieces of a few seconds while it is spoken, at pauses where there are any. Silence gives nothing. */
export class SpeechPieceCutter {
  readonly #pauses = new PauseMeter();
  #held: Block[] = [];
  #heldMs = 0;
  /** How long the newest blocks have been quiet. */
  #quietMs = 0;
  #given = 0;

  /** `heard`: how many of the pieces have been dealt with. */
  constructor(private readonly heard: () => number = () => Infinity) {}

  push(pcm: Uint8Array): Piece | undefined {
    if (pcm.length === 0) return undefined;
    const ms = pcm.length / bytesPerMs;
    const level = soundLevel(pcm16ToFloat(pcm));
    const quiet = this.#pauses.isQuiet(level, ms);
    this.#held.push({ pcm, ms, level, quiet });
    this.#heldMs += ms;
    this.#quietMs = quiet ? this.#quietMs + ms : 0;
    if (this.#quietMs >= this.#heldMs) this.#dropLeadIn();
    else if (this.#heldMs >= pause.afterMs && this.#quietMs >= pause.quietMs) return this.flush();
    else if (this.#heldMs >= forced.afterMs) return this.#cut(this.#quietestPlace() + 1);
    return undefined;
  }

  flush(): Piece | undefined {
    return this.#cut(this.#held.length);
  }

  /** What the next piece begins with so far. */
  rest(): Uint8Array[] {
    return this.#held.map(({ pcm }) => pcm);
  }

  #dropLeadIn(): void {
    for (let [first] = this.#held; first && this.#held.length > 1; [first] = this.#held) {
      if (this.#heldMs - first.ms < leadInMs) break;
      this.#heldMs -= first.ms;
      this.#held.shift();
    }
    this.#quietMs = this.#heldMs;
  }

  #quietestPlace(): number {
    let place = this.#held.length - 1;
    let searchedMs = 0;
    for (let at = place; at >= 0 && searchedMs < forced.searchMs; at--) {
      const { level = 0, ms = 0 } = this.#held[at] ?? {};
      if (level < (this.#held[place]?.level ?? 0)) place = at;
      searchedMs += ms;
    }
    return place;
  }

  #cut(count: number): Piece | undefined {
    const blocks = this.#held.splice(0, count);
    this.#heldMs = lengthOf(this.#held);
    this.#quietMs = lengthOf(this.#held.slice(this.#held.findLastIndex(({ quiet }) => !quiet) + 1));
    if (lengthOf(blocks.filter(({ quiet }) => !quiet)) < leastVoicedMs) return undefined;
    if (this.#given - this.heard() >= mostWaiting) return undefined;
    this.#given++;
    return { pcm: blocks.map(({ pcm }) => pcm), ms: lengthOf(blocks) };
  }
}
