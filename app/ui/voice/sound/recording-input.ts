import type { OnSamples } from '../../../../common/sound/open-capture.ts';
import { includesPhoneAudio } from '../phone/phone-audio.ts';
import { openPhoneMix } from '../phone/phone-mix.ts';

export interface RecordingInput {
  close(): void;
}

export type OpenMicrophone = (onSamples: OnSamples) => Promise<RecordingInput & { stream?: MediaStream }>;

/** Longer than a page is ever busy. */
const checkEveryMs = 2000;
const mostSilentChecks = 3;

/**
 * What a recording hears: the phone's mix where the person wants it, else a microphone. When that ends by itself or
 * gives no sound any more, as an unplugged one does, the next one takes its place, which may bring sound of another
 * rate. `onLost` hears that there is none.
 */
export async function openRecordingInput(
  onSamples: OnSamples,
  openMicrophone: OpenMicrophone,
  onLost?: (error: unknown) => void,
  { withPhoneAudio = true } = {},
): Promise<RecordingInput> {
  let input: RecordingInput | undefined;
  let closed = false;
  let blocks = 0;
  let watch: ReturnType<typeof setInterval> | undefined;

  async function open(): Promise<void> {
    blocks = 0;
    const opened = await openMicrophone((samples, sampleRate) => {
      if (closed) return;
      blocks++;
      onSamples(samples, sampleRate);
    });
    if (closed) return opened.close();
    input = opened;
    const [track] = opened.stream?.getAudioTracks() ?? [];
    track?.addEventListener('ended', () => void replace(opened));
    watch = watchBlocks(opened);
  }

  /** Counts checks, not time: after a sleep, or a page that hung, the sound that waits comes before the next one. */
  function watchBlocks(opened: RecordingInput): ReturnType<typeof setInterval> {
    let seen = 0;
    let silentChecks = 0;
    return setInterval(() => {
      silentChecks = blocks === seen ? silentChecks + 1 : 0;
      seen = blocks;
      if (silentChecks === mostSilentChecks) void replace(opened);
    }, checkEveryMs);
  }

  async function replace(ended?: RecordingInput): Promise<void> {
    if (closed || input !== ended) return;
    const gaveSound = blocks > 0 || !watch;
    clearInterval(watch);
    input = undefined;
    ended?.close();
    try {
      // One that gave no sound would only end again.
      if (!gaveSound) throw new Error('The microphone ended.');
      await open();
    } catch (error) {
      if (!closed) onLost?.(error);
    }
  }

  const mix =
    withPhoneAudio && (await includesPhoneAudio()) && (await openPhoneMix(onSamples, () => void replace(input)));
  if (mix) input = mix;
  else await open();
  return {
    close() {
      closed = true;
      clearInterval(watch);
      input?.close();
    },
  };
}
