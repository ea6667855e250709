import { signal } from '@preact/signals';
import { minuteMs } from '../../../../common/time/durations.ts';
import { settingsValue } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { pauseOutput, playPcm, unlockAudio } from './audio-output.ts';
import { AudioPlayer } from './audio-player.ts';
import { isSystemVoice, replyVoice } from './reading-voice.ts';
import type { ReadingOptions } from './speech-engine.ts';
import { type SpeechChannel, SpeechQueue } from './speech-queue.ts';
import { systemVoice, unlockSystemVoice } from './system-voice.ts';

/** The last line found no voice here: replies show as text. */
export const cannotSpeak = signal(false);

/** All that this window says. */
export const speechQueue = new SpeechQueue(
  new AudioPlayer(
    {
      active: () => canCall('voice.speak') && !isSystemVoice(replyVoice()),
      speak: (request) => rpc.call('voice.speak', request, minuteMs),
      prepare: unlockAudio,
      heard: (spoken) => (cannotSpeak.value = !spoken),
      play: playPcm,
      pause: pauseOutput,
    },
    systemVoice,
  ),
);

export function speechChannel(readingOptions: () => ReadingOptions = usualOptions): SpeechChannel {
  return speechQueue.channel(readingOptions);
}

/** To be called in a press: only from then on may the page speak. */
export function unlockSpeech(): void {
  void unlockAudio();
  unlockSystemVoice();
}

function usualOptions(): ReadingOptions {
  return { ttsVoice: replyVoice(), language: settingsValue.value?.profile.language || undefined };
}
