import { signal } from '@preact/signals';

/** What a microphone is on for. How the page says so, and ends it, stands in `frame/notices/microphone-notice.ts`. */
export type MicrophoneUse = 'dictation' | 'recording' | 'call';

/** Every microphone that this window has on. */
export const openMicrophones = signal<readonly { use: MicrophoneUse; stream: MediaStream }[]>([]);

/** Turns a microphone on, with a camera if that is wanted too. Nothing else in the page does, so that each one shows. */
export async function turnOnMicrophone(use: MicrophoneUse, wanted: MediaStreamConstraints): Promise<MediaStream> {
  const stream = await navigator.mediaDevices.getUserMedia(wanted);
  const entry = { use, stream };
  const isOn = () => stream.getAudioTracks().some(({ readyState }) => readyState === 'live');
  const look = () => {
    if (!isOn()) openMicrophones.value = openMicrophones.peek().filter((other) => other !== entry);
  };
  for (const track of stream.getAudioTracks()) {
    track.addEventListener('ended', look);
    // No event tells of a track that the page stops itself.
    const stop = track.stop.bind(track);
    track.stop = () => {
      stop();
      look();
    };
  }
  if (isOn()) openMicrophones.value = [...openMicrophones.peek(), entry];
  return stream;
}

export function turnOffMicrophones(use: MicrophoneUse): void {
  for (const { stream } of openMicrophones.peek().filter((open) => open.use === use))
    for (const track of stream.getTracks()) track.stop();
}
