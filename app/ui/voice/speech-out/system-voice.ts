import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { languageCode } from '../../../../common/dictation/language-hint.ts';
import type { NothingElse } from '../../../../common/nothing-else.ts';
import { msPerSpokenChar } from '../../../../common/sound/speech-ms.ts';
import { textLanguage } from '../../../../common/text/text-language.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { phoneHostPort } from '../../foundation/hosts.ts';
import { nativePost, onNative } from '../../foundation/link/native/native-port.ts';
import type { FallbackVoice } from './audio-player.ts';
import type { SpokenLine } from './speech-queue.ts';
import { endByLimit } from './voice-outlet.ts';

/** Twice as long as a slow reader needs. */
const limitFor = (text: string) => 10 * secondMs + text.length * 200;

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
  play(line, onEnd) {
    const { text } = line;
    if (!text.trim()) return onEnd();
    let stopSpeaking = () => {};
    let isSpoken = true;
    const limit = endByLimit(limitFor(text), () => {
      stopSpeaking();
      onEnd(isSpoken);
    });
    const startedAt = Date.now();
    stopLine = () => {
      limit.drop();
      stopSpeaking();
      return Math.min(text.length, Math.round((Date.now() - startedAt) / msPerSpokenChar));
    };
    stopSpeaking = (prefersNativeVoice() ? speakNatively : speakHere)(line, (spoken) => {
      isSpoken = spoken;
      limit.end();
    });
  },
};

/** The phone's app has one voice. */
function speakNatively({ text, language, voice: _, ...rest }: SpokenLine, end: (spoken: boolean) => void): () => void {
  rest satisfies NothingElse;
  const id = `line-${++lines}`;
  let speaks = true;
  const stopListening = onNative('speechDone', (message) => message.id === id && finish(true));
  function finish(spoken: boolean): void {
    speaks = false;
    stopListening();
    end(spoken);
  }
  if (!nativePost(dropUndefined({ t: 'speak', id, text, lang: language }))) finish(false);
  return () => {
    if (speaks) nativePost({ t: 'stopSpeech' });
    speaks = false;
    stopListening();
  };
}

function speakHere({ text, voice: wanted, language, ...rest }: SpokenLine, end: (spoken: boolean) => void): () => void {
  rest satisfies NothingElse;
  const started = attempt(() => {
    const line = new SpeechSynthesisUtterance(text);
    const voices = systemVoices();
    const chosen = voices.find(({ name }) => name === wanted);
    const own = textLanguage(text, chosen?.lang ?? language);
    const speaksIt = ({ lang }: SpeechSynthesisVoice) => languageCode(lang) === languageCode(own);
    // A voice reads what it cannot speak, but nobody would understand it.
    const voice = chosen && !speaksIt(chosen) && voices.some(speaksIt) ? undefined : chosen;
    if (voice) line.voice = voice;
    line.lang = voice?.lang ?? own ?? '';
    line.onend = () => end(true);
    line.onerror = () => end(false);
    synthesis()?.speak(line);
    return synthesis();
  });
  if (!started) end(false);
  return () => {
    if (started?.speaking || started?.pending) started.cancel();
  };
}

/** To be called in a press, like `VoiceOutlet.unlock`. */
export function unlockSystemVoice(): void {
  attempt(() => synthesis()?.speak(new SpeechSynthesisUtterance('')));
}
