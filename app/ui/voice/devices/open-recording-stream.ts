import { turnOnMicrophone } from '../sound/microphones.ts';
import { openMicrophone } from '../sound/open-microphone.ts';
import { armMedia } from './arm-media.ts';
import { isDeviceGone } from './capture-error-text.ts';
import { rememberedDevice } from './device-chooser.ts';
import type { CameraFacing, RecordingKind } from './recording-kind.ts';

interface StreamWish {
  camera?: CameraFacing;
  deviceId?: string;
}

/** The person chooses a screen in the browser's own window; a microphone or camera that is gone is replaced. */
export async function openRecordingStream(kind: RecordingKind, wish: StreamWish = {}): Promise<MediaStream> {
  if (kind === 'audio') return withoutGoneDevice(openAudio, wish.deviceId);
  await armMedia(['audio', 'video']);
  if (kind === 'screen') return navigator.mediaDevices.getDisplayMedia({ video: true, audio: true });
  const microphone = rememberedDevice('audio');
  return withoutGoneDevice((camera, other) => openCamera(camera, other, wish.camera), wish.deviceId, microphone);
}

export function stopTracks(stream: MediaStream | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

async function openAudio(deviceId?: string): Promise<MediaStream> {
  return (await openMicrophone('recording', undefined, { constraints: exactly(deviceId) })).stream;
}

function openCamera(camera?: string, microphone?: string, facing: CameraFacing = 'any'): Promise<MediaStream> {
  const sides = { front: { facingMode: 'user' }, back: { facingMode: 'environment' }, any: {} };
  return turnOnMicrophone('recording', {
    video: { ...(exactly(camera) ?? sides[facing]), width: { ideal: 1280 }, height: { ideal: 720 } },
    audio: exactly(microphone) ?? true,
  });
}

function exactly(deviceId: string | undefined): MediaTrackConstraints | undefined {
  return deviceId ? { deviceId: { exact: deviceId } } : undefined;
}

async function withoutGoneDevice(
  open: (...devices: (string | undefined)[]) => Promise<MediaStream>,
  ...devices: (string | undefined)[]
): Promise<MediaStream> {
  try {
    return await open(...devices);
  } catch (error) {
    if (!isDeviceGone(error) || !devices.some(Boolean)) throw error;
    return open();
  }
}
