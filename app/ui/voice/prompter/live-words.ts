import { useEffect, useState } from 'preact/hooks';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { uploadFile } from '../../data/files/upload-file.ts';
import { settingsValue } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { openMicrophone } from '../sound/open-microphone.ts';
import { DictationCancelled } from '../takes/take-errors.ts';
import { TakeManager } from '../takes/take-manager.ts';
import { dictationProblem, voiceProblem } from '../takes/voice-problem.ts';
import { wordsPerMinute } from './speaking-pace.ts';
import { SpeechPieceCutter } from './speech-piece-cutter.ts';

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
