import { includesPhoneAudio } from '../phone/phone-audio.ts';
import { openPhoneMix } from '../phone/phone-mix.ts';
import type { OnSamples } from './open-capture.ts';

export interface RecordingInput {
  close(): void;
}

export type OpenMicrophone = (onSamples: OnSamples) => Promise<RecordingInput & { stream?: MediaStream }>;

/**
 * What a recording hears: the phone's mix where the person wants it, else a microphone. When that ends by itself, as an
 * unplugged one does, the next one takes its place, which may bring sound of another rate. `onLost` hears that there
 * is none.
 */
export async function openRecordingInput(
  onSamples: OnSamples,
  openMicrophone: OpenMicrophone,
  onLost?: (error: unknown) => void,
): Promise<RecordingInput> {
  let input: RecordingInput | undefined;
  let closed = false;
  let heard = true;

  async function open(): Promise<void> {
    heard = false;
    const opened = await openMicrophone((samples, sampleRate) => {
      if (closed) return;
      heard = true;
      onSamples(samples, sampleRate);
    });
    if (closed) return opened.close();
    input = opened;
    const [track] = opened.stream?.getAudioTracks() ?? [];
    track?.addEventListener('ended', () => void replace(opened));
  }

  async function replace(ended?: RecordingInput): Promise<void> {
    if (closed || input !== ended) return;
    input = undefined;
    ended?.close();
    try {
      // One that gave no sound would only end again.
      if (ended && !heard) throw new Error('The microphone ended.');
      await open();
    } catch (error) {
      if (!closed) onLost?.(error);
    }
  }

  const mix = (await includesPhoneAudio()) && (await openPhoneMix(onSamples, () => void replace(input)));
  if (mix) input = mix;
  else await open();
  return {
    close() {
      closed = true;
      input?.close();
    },
  };
}
