import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { languageCode } from '../../../../common/dictation/language-hint.ts';
import { textLanguage } from '../../../../common/text/text-language.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { phoneHostPort } from '../../foundation/hosts.ts';
import { nativePost, onNative } from '../../foundation/link/native/native-port.ts';
import type { FallbackVoice } from './audio-player.ts';
import { endByLimit } from './end-by-limit.ts';
import type { ReadingOptions } from './speech-engine.ts';

/** Twice as long as a slow reader needs. */
const limitFor = (text: string) => 10 * secondMs + text.length * 200;

/** Nobody tells how far these voices are. */
const usualMsPerChar = 65;

/** Some browsers have none. */
const synthesis = () => (globalThis as { speechSynthesis?: SpeechSynthesis }).speechSynthesis;
let lines = 0;
let stopLine = () => 0;

export function systemVoices(): SpeechSynthesisVoice[] {
  return synthesis()?.getVoices() ?? [];
}

/** The Android app speaks, since its page cannot. */
export function prefersNativeVoice(): boolean {
  return phoneHostPort !== undefined && systemVoices().length === 0;
}

/** The voice of the browser, or of the phone around it. */
export const systemVoice: FallbackVoice = {
  canSpeak: () => phoneHostPort !== undefined || systemVoices().length > 0,
  onVoices(listener) {
    synthesis()?.addEventListener('voiceschanged', listener);
    return () => synthesis()?.removeEventListener('voiceschanged', listener);
  },
  stop: () => stopLine(),
  pause(on) {
    if (on) synthesis()?.pause();
    else synthesis()?.resume();
  },
  // Android's browsers end the line instead.
  pauses: () => !prefersNativeVoice() && !/Android/.test(navigator.userAgent),
  play(text, options, onEnd) {
    if (!text.trim()) return onEnd();
    let stopSpeaking = () => {};
    const line = endByLimit(limitFor(text), () => {
      stopSpeaking();
      onEnd();
    });
    const startedAt = Date.now();
    stopLine = () => {
      line.drop();
      stopSpeaking();
      return Math.min(text.length, Math.round((Date.now() - startedAt) / usualMsPerChar));
    };
    stopSpeaking = (prefersNativeVoice() ? speakNatively : speakHere)(text, options, line.end);
  },
};

function speakNatively(text: string, { language }: ReadingOptions, end: () => void): () => void {
  const id = `line-${++lines}`;
  let speaks = true;
  const stopListening = onNative('speechDone', (message) => message.id === id && finish());
  function finish(): void {
    speaks = false;
    stopListening();
    end();
  }
  if (!nativePost(dropUndefined({ t: 'speak', id, text, lang: language }))) finish();
  return () => {
    if (speaks) nativePost({ t: 'stopSpeech' });
    speaks = false;
    stopListening();
  };
}

function speakHere(text: string, { ttsVoice, language }: ReadingOptions, end: () => void): () => void {
  const started = attempt(() => {
    const line = new SpeechSynthesisUtterance(text);
    const voices = systemVoices();
    const chosen = voices.find(({ name }) => name === ttsVoice);
    const own = textLanguage(text, chosen?.lang ?? language);
    const speaksIt = ({ lang }: SpeechSynthesisVoice) => languageCode(lang) === languageCode(own);
    // A voice reads what it cannot speak, but nobody would understand it.
    const voice = chosen && !speaksIt(chosen) && voices.some(speaksIt) ? undefined : chosen;
    if (voice) line.voice = voice;
    line.lang = voice?.lang ?? own ?? '';
    line.onend = line.onerror = end;
    synthesis()?.speak(line);
    return synthesis();
  });
  if (!started) end();
  return () => {
    if (started?.speaking || started?.pending) started.cancel();
  };
}

/** To be called in a press, like `unlockAudio`. */
export function unlockSystemVoice(): void {
  attempt(() => synthesis()?.speak(new SpeechSynthesisUtterance('')));
}
