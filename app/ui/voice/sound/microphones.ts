import { signal } from '@preact/signals';

/** What a microphone is on for. How the page says so, and ends it, stands in `frame/notices/microphone-notice.ts`. */
export type MicrophoneUse = 'dictation' | 'recording' | 'call';

interface OpenMicrophone {
  use: MicrophoneUse;
  stream: MediaStream;
  /** The system gives it no sound now, as while a phone call or another program has the device. */
  silenced: boolean;
}

/** Every microphone that this window has on. */
export const openMicrophones = signal<readonly OpenMicrophone[]>([]);

/** Turns a microphone on, with a camera if that is wanted too. Nothing else in the page does, so that each one shows. */
export async function turnOnMicrophone(use: MicrophoneUse, wanted: MediaStreamConstraints): Promise<MediaStream> {
  const stream = await navigator.mediaDevices.getUserMedia(wanted);
  const look = () => {
    const live = stream.getAudioTracks().filter(({ readyState }) => readyState === 'live');
    const others = openMicrophones.peek().filter((other) => other.stream !== stream);
    const silenced = live.every(({ muted }) => muted);
    openMicrophones.value = live.length > 0 ? [...others, { use, stream, silenced }] : others;
  };
  for (const track of stream.getAudioTracks()) {
    for (const change of ['ended', 'mute', 'unmute']) track.addEventListener(change, look);
    // No event tells of a track that the page stops itself.
    const stop = track.stop.bind(track);
    track.stop = () => {
      stop();
      look();
    };
  }
  look();
  return stream;
}

export function turnOffMicrophones(use: MicrophoneUse): void {
  for (const { stream } of openMicrophones.peek().filter((open) => open.use === use))
    for (const track of stream.getTracks()) track.stop();
}
