import type { Capture, OnSamples } from '../../../../common/sound/open-capture.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { callMicrophoneConstraints, readCallAudio, writeCallAudio } from '../devices/call-audio.ts';
import { captureErrorText, isDeviceGone } from '../devices/capture-error-text.ts';
import { openMicrophone } from '../sound/open-microphone.ts';

/** The microphone that the person chose for calls, or the system's for as long as that one fails. One that is gone is forgotten. */
export async function openChosenMicrophone(
  onSamples: OnSamples,
  form: { sampleRate: number; blockMs: number },
): Promise<Capture> {
  const open = (deviceId?: string) =>
    openMicrophone('call', onSamples, { ...form, constraints: callMicrophoneConstraints(deviceId) });
  const { input } = readCallAudio();
  if (!input) return open();
  try {
    return await open(input);
  } catch (error) {
    const capture = await open();
    if (isDeviceGone(error)) writeCallAudio({ input: '' });
    else showToast({ title: 'Another microphone is used for the call', body: captureErrorText(error) });
    return capture;
  }
}
