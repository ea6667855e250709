import type { Capture, OnSamples } from '../../../../common/sound/open-capture.ts';
import { callMicrophoneConstraints, readCallAudio, writeCallAudio } from '../devices/call-audio.ts';
import { openMicrophone } from '../sound/open-microphone.ts';

/** The microphone that the person chose for calls. A device that is gone is forgotten. */
export async function openChosenMicrophone(
  onSamples: OnSamples,
  form: { sampleRate: number; blockMs: number },
): Promise<Capture> {
  const open = (deviceId?: string) =>
    openMicrophone('call', onSamples, { ...form, constraints: callMicrophoneConstraints(deviceId) });
  const { input } = readCallAudio();
  if (!input) return open();
  return open(input).catch(() => {
    writeCallAudio({ input: '' });
    return open();
  });
}
