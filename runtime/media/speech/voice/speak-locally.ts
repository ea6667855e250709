import { OstrelError, throwBadRequest, throwUnavailable } from '../../../../common/errors.ts';
import { raceAbort } from '../../../../common/race-abort.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import { textLanguage } from '../../../../common/text/text-language.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { timeLimit } from '../../../../common/time/time-limit.ts';
import type { Services } from '../../../services.ts';
import { wavFile } from '../../audio/wav-file.ts';
import { type GeneratedMedia, type GenerationRequest, spokenText } from '../../making/generation-request.ts';
import type { SpeakRequest } from '../local-speech.ts';
import { speakerOf } from './speaker-of.ts';

export interface SpeakOptions {
  signal?: AbortSignal;
  /** The limits of the speaking, and of the wait for a voice's download. */
  timeoutMs?: number;
  downloadMs?: number;
  onStatus?(text: string): void;
}

const defaultVoiceId = 'supertonic-3-int8';
const pauseSeconds = 0.25;

/** Speaks a whole text into one WAV file with this PC's own voice, which it downloads first if need be. */
export async function speakLocally(
  services: Services,
  request: GenerationRequest,
  { signal, timeoutMs, downloadMs = 5 * minuteMs, onStatus }: SpeakOptions = {},
): Promise<GeneratedMedia & { model: string; voice: string; language?: string }> {
  const text = spokenText(request).trim() || throwBadRequest('Write the text to speak.');
  const stillDownloading = 'The local voice is still downloading. Try again in a few minutes.';
  await within(downloadMs, signal, stillDownloading, () => ensureLocalVoice(services, onStatus));

  const language = request.language?.trim().toLowerCase() || textLanguage(text);
  const voice = speakerOf(request.voice);
  const tooLong = 'The local voice took too long. Try a shorter text.';
  const wav = await within(timeoutMs ?? speakTimeoutMs(text.length), signal, tooLong, (limit) =>
    speakPieces(services, { text, voice, language, signal: limit }, onStatus),
  );
  const model = `local:${services.settings.get().voice.localTts || defaultVoiceId}`;
  return { ...wav, mime: 'audio/wav', extension: 'wav', model, voice, ...(language && { language }) };
}

function speakTimeoutMs(characters: number): number {
  return Math.max(90 * characters, 2 * minuteMs);
}

async function ensureLocalVoice({ localSpeech }: Services, onStatus: SpeakOptions['onStatus']): Promise<void> {
  if (localSpeech.anyVoice()) return;
  await localSpeech.engine.loader.check();
  const offers = localSpeech.offers().filter(({ purpose }) => purpose === 'tts');
  const voice =
    offers.find(({ recommended }) => recommended) ??
    offers.find(({ id }) => id === defaultVoiceId) ??
    throwUnavailable('No local voice is offered on this PC.');
  onStatus?.(`downloading the local voice (${voice.label}, ${voice.downloadMb} MB)`);
  await localSpeech.pull(voice.id, { choose: () => false });
}

async function speakPieces({ localSpeech }: Services, request: SpeakRequest, onStatus: SpeakOptions['onStatus']) {
  const pieces = splitForSpeech(request.text);
  const blocks: Buffer[] = [];
  let rate = 0;
  for (const [at, text] of pieces.entries()) {
    if (pieces.length > 1) onStatus?.(`speaking part ${at + 1} of ${pieces.length}`);
    const { audio, sampleRate } = await localSpeech.speak({ ...request, text });
    if (!audio) continue;
    if (rate && rate !== sampleRate) throwUnavailable('The local voice changed while speaking. Try again.');
    if (rate) blocks.push(Buffer.alloc(2 * Math.round(pauseSeconds * rate)));
    rate = sampleRate;
    blocks.push(Buffer.from(audio, 'base64'));
  }
  if (!rate) throwUnavailable('The local voice returned no audio.');
  const samples = blocks.reduce((sum, { length }) => sum + length / 2, 0);
  return { bytes: wavFile(blocks, rate), durationMs: Math.round((samples / rate) * secondMs) };
}

/** Ends the wait at a stop or at the limit. Work that does not heed its signal, such as a download, goes on. */
async function within<Result>(
  ms: number,
  stop: AbortSignal | undefined,
  lateText: string,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const limit = timeLimit(ms, stop);
  try {
    limit.throwIfAborted();
    return await raceAbort(limit, work(limit));
  } catch (error) {
    if (stop?.aborted) throw new OstrelError('cancelled', 'Stopped.');
    throw limit.aborted ? new OstrelError('timeout', lateText) : error;
  }
}

/** Pieces of whole sentences. Only a sentence that is longer than the limit is cut. */
export function splitForSpeech(text: string, limit = 2000): string[] {
  const pieces: string[] = [];
  let piece = '';
  for (const sentence of oneLine(text).match(/[^.!?…]*[.!?…]* */g) ?? []) {
    if (piece.length + sentence.length > limit) {
      pieces.push(piece);
      piece = '';
    }
    piece += sentence;
    while (piece.length > limit) {
      const blank = piece.lastIndexOf(' ', limit);
      const cut = blank > limit / 2 ? blank : limit;
      pieces.push(piece.slice(0, cut));
      piece = piece.slice(cut);
    }
  }
  return [...pieces, piece].map((each) => each.trim()).filter(Boolean);
}
