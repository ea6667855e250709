import type { OnSamples } from '../../../../../common/sound/open-capture.ts';
import { audioLimits } from '../../../../../common/sound/pcm.ts';
import { captureErrorText } from '../../devices/capture-error-text.ts';
import { openRecordingInput, type RecordingInput } from '../../sound/recording-input.ts';
import { openChosenMicrophone } from '../chosen-microphone.ts';

const form = { sampleRate: audioLimits.sampleRate, blockMs: 32 };

export interface TalkMicrophone extends RecordingInput {
  /** The browser takes out what it plays itself. */
  readonly cancelsEcho: boolean;
  /** Goes on with the one that the person has chosen now. */
  change(): void;
}

/** The microphone chosen for calls, and the next one when it is gone. */
export async function openTalkMicrophone(
  onSamples: OnSamples,
  onLost: (error: unknown) => void,
): Promise<TalkMicrophone> {
  let track: MediaStreamTrack | undefined;
  const open = async (samples: OnSamples) => {
    const microphone = await openChosenMicrophone(samples, form).catch((error) => {
      throw new Error(captureErrorText(error), { cause: error });
    });
    track = microphone.stream.getAudioTracks()[0];
    return microphone;
  };
  const input = await openRecordingInput(onSamples, open, onLost, { withPhoneAudio: false });
  return {
    close: () => input.close(),
    get cancelsEcho() {
      return track?.getSettings().echoCancellation === true;
    },
    // The chosen one takes the place of one that has ended.
    change: () => void track?.dispatchEvent(new Event('ended')),
  };
}
