import { signal } from '@preact/signals';
import { minuteMs } from '../../../../common/time/durations.ts';
import { settingsValue } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { AudioPlayer } from './audio-player.ts';
import { isSystemVoice, replyVoice } from './reading-voice.ts';
import { type SpeechChannel, SpeechQueue, type UsualReading } from './speech-queue.ts';
import { systemVoice, unlockSystemVoice } from './system-voice.ts';
import { VoiceOutlet } from './voice-outlet.ts';

/** The last line found no voice here: replies show as text. */
export const cannotSpeak = signal(false);

/** Where this window's free voice sounds. */
export const speechOutlet = new VoiceOutlet();

/** All that this window says. */
export const speechQueue = new SpeechQueue(
  new AudioPlayer(
    {
      active: () => canCall('voice.speak') && !isSystemVoice(replyVoice()),
      speak: (request) => rpc.call('voice.speak', request, minuteMs),
      prepare: () => speechOutlet.unlock(),
      heard: (spoken) => (cannotSpeak.value = !spoken),
      play: (...sound) => speechOutlet.playSoon(...sound),
      pause: (on) => speechOutlet.hush(on),
    },
    systemVoice,
  ),
);

export function speechChannel(usual: () => UsualReading = usualReading): SpeechChannel {
  return speechQueue.channel(usual);
}

/** To be called in a press: only from then on may the page speak. */
export function unlockSpeech(): void {
  void speechOutlet.unlock();
  unlockSystemVoice();
}

function usualReading(): UsualReading {
  return { voice: replyVoice(), language: settingsValue.value?.profile.language || undefined };
}
