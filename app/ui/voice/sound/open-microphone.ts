import { type Capture, type OnSamples, openCapture } from '../../../../common/sound/open-capture.ts';
import { desktopBridge } from '../../foundation/hosts.ts';

/** Filled in by the build. */
declare const pcmWorkletAddress: string;

export interface MicrophoneOptions {
  sampleRate?: number;
  blockMs?: number;
  /** An open stream to listen to, which stays open. */
  stream?: MediaStream;
  /** Sound as it is: no filter takes out echo or noise. */
  plain?: boolean;
  constraints?: MediaTrackConstraints;
}

/** Whoever closes what it gives puts out the browser's recording mark. */
export function openMicrophone(onSamples?: OnSamples, options: MicrophoneOptions = {}): Promise<Capture> {
  const { plain = false, constraints, ...capture } = options;
  return openCapture({
    ...capture,
    onSamples,
    mediaDevices: navigator.mediaDevices,
    arm: () => desktopBridge?.armMedia?.(['audio']),
    constraints: { ...constraints, echoCancellation: !plain, noiseSuppression: !plain, autoGainControl: !plain },
    worklet: { module: pcmWorkletAddress, name: 'ostrel-pcm-tap' },
  });
}
