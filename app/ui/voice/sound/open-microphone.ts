import { type Capture, type OnSamples, openCapture } from '../../../../common/sound/open-capture.ts';
import { desktopApi } from '../../foundation/hosts.ts';
import { type MicrophoneUse, turnOnMicrophone } from './microphones.ts';

/** Filled in by the build. */
declare const pcmWorkletAddress: string;

export interface MicrophoneOptions {
  sampleRate?: number;
  blockMs?: number;
  /** Sound as it is: no filter takes out echo or noise. */
  plain?: boolean;
  constraints?: MediaTrackConstraints;
}

/**
 * Listens to a microphone that it turns on for this use, and closing what it gives turns it off; or to a stream that is
 * open already, and stays so.
 */
export function openMicrophone(
  source: MicrophoneUse | MediaStream,
  onSamples?: OnSamples,
  options: MicrophoneOptions = {},
): Promise<Capture> {
  const { plain = false, constraints, ...capture } = options;
  const isNew = typeof source === 'string';
  return openCapture({
    ...capture,
    onSamples,
    stream: isNew ? undefined : source,
    mediaDevices:
      isNew && navigator.mediaDevices ? { getUserMedia: (wanted = {}) => turnOnMicrophone(source, wanted) } : undefined,
    arm: () => desktopApi?.armMedia?.(['audio']),
    constraints: { ...constraints, echoCancellation: !plain, noiseSuppression: !plain, autoGainControl: !plain },
    worklet: { module: pcmWorkletAddress, name: 'ostrel-pcm-tap' },
  });
}
