import { effect, untracked } from '@preact/signals';
import { voiceSound } from '../../speech-out/voice-outlet.ts';
import { CallMicrophone } from '../live/call-microphone.ts';

/** What the other people in a call hear of this window: its person, and the live voice if it has one. */
export class WindowSound {
  /** The track to be sent is another one. */
  changed?: (track: MediaStreamTrack) => void;
  #microphone?: CallMicrophone;
  #mix?: AudioContext;
  #closed = false;
  #unfollow = () => {};

  /** Nothing when there is no microphone: this window then only listens. */
  static async open(): Promise<WindowSound | undefined> {
    const sound = new WindowSound();
    const microphone = await CallMicrophone.open().catch(() => undefined);
    if (!microphone) return undefined;
    sound.#microphone = microphone;
    microphone.listener = { changed: () => sound.#tell() };
    let voice = voiceSound.peek();
    sound.#unfollow = effect(() => {
      const isNew = voice !== voiceSound.value;
      voice = voiceSound.value;
      if (isNew) untracked(() => sound.#tell());
    });
    return sound;
  }

  /** Made anew, since a track's sources cannot be changed. */
  track(): MediaStreamTrack | undefined {
    void this.#mix?.close();
    this.#mix = undefined;
    const person = this.#microphone?.track;
    const voice = voiceSound.peek();
    if (!person || !voice) return person;
    this.#mix = new AudioContext();
    const both = this.#mix.createMediaStreamDestination();
    for (const stream of [new MediaStream([person]), voice]) this.#mix.createMediaStreamSource(stream).connect(both);
    return both.stream.getAudioTracks()[0];
  }

  close(): void {
    this.#closed = true;
    this.#unfollow();
    void this.#mix?.close();
    this.#microphone?.close();
  }

  #tell(): void {
    const track = this.#closed ? undefined : this.track();
    if (track) this.changed?.(track);
  }
}
