import { attempt } from '../../../../common/attempt.ts';
import { asObject, asText, tryParseJson } from '../../../../common/json.ts';
import type { Device } from './device-chooser.ts';

/** The ids of the devices that calls use in place of the system's. */
export interface CallAudio {
  input?: string;
  output?: string;
}

const key = 'tamsel.callAudio';

export function readCallAudio(): CallAudio {
  const { input, output } = asObject(tryParseJson(attempt(() => localStorage.getItem(key)) ?? ''));
  return { input: asText(input) || undefined, output: asText(output) || undefined };
}

/** An empty id goes back to the system's device. */
export function writeCallAudio(changes: CallAudio): CallAudio {
  attempt(() => localStorage.setItem(key, JSON.stringify({ ...readCallAudio(), ...changes })));
  return readCallAudio();
}

export function callMicrophoneConstraints(deviceId?: string): MediaTrackConstraints {
  const filters = { echoCancellation: true, noiseSuppression: true, autoGainControl: true };
  return { ...filters, channelCount: 1, ...(deviceId && { deviceId: { exact: deviceId } }) };
}

export async function listAudioDevices(): Promise<{ inputs: Device[]; outputs: Device[] }> {
  const all = (await navigator.mediaDevices?.enumerateDevices().catch(() => [])) ?? [];
  const ofKind = (wanted: MediaDeviceKind) =>
    all
      .filter(({ kind, deviceId }) => kind === wanted && deviceId && deviceId !== 'default')
      .map(({ deviceId, label }) => ({ id: deviceId, label }));
  return { inputs: ofKind('audioinput'), outputs: ofKind('audiooutput') };
}

export function canChooseSpeaker(): boolean {
  return 'HTMLMediaElement' in globalThis && 'setSinkId' in HTMLMediaElement.prototype;
}
