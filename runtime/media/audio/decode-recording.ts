import { clamp } from '../../../common/clamp.ts';
import type { HostAdapter } from '../../../common/desktop/host-adapter.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { SharedWork } from '../../../common/shared-work.ts';
import type { Sound } from '../../../common/sound/pcm.ts';
import { audioLimits, pcm16ToFloat } from '../../../common/sound/pcm.ts';
import type { Services } from '../../services.ts';
import { audioKind, hostDecodesAudio } from './audio-kind.ts';
import { decodeRawFile } from './decode-raw-file.ts';
import { needsDesktopText } from './hearing-check.ts';

/** A window of a recording, at 16 kHz. */
export interface DecodedAudio extends Sound {
  /** Of the whole recording. */
  durationMs: number;
  startMs: number;
  /** The recording goes on after the window. */
  partial: boolean;
}

export interface AudioWindow {
  startMs: number;
  maxMs: number;
}

type Decoding = Pick<Services, 'files' | 'host'>;

const hostDecodes = new WeakMap<HostAdapter, SharedWork<DecodedAudio>>();

export async function decodeRecording(
  services: Decoding,
  fileId: string,
  { startMs = 0, maxMs = audioLimits.maxMs }: Partial<AudioWindow> = {},
): Promise<DecodedAudio> {
  const file = services.files.get(fileId);
  if (!file) throw new OstrelError('not_found', 'That file is not stored here.');
  const window = {
    startMs: Math.max(0, Math.floor(startMs)),
    maxMs: clamp(Math.floor(maxMs), 1, audioLimits.maxMs),
  };
  const kind = audioKind(file.mime, file.name);
  if (!kind) throw new OstrelError('unavailable', `This file type (${file.mime || 'unknown'}) cannot be heard.`);
  if (kind === 'host') return decodeOnHost(services, file, window);
  try {
    return await decodeRawFile(await services.files.local(fileId), kind, file.mime, window);
  } catch (error) {
    if (error instanceof OstrelError) throw error;
    // The host knows encodings of WAV that the runtime does not.
    if (kind === 'wav' && hostDecodesAudio(services)) return decodeOnHost(services, file, window);
    throwBadRequest(`This recording cannot be read (${errorText(error) || 'broken file'}).`);
  }
}

function decodeOnHost({ host }: Decoding, { id, mime }: StoredFile, window: AudioWindow): Promise<DecodedAudio> {
  const running = hostDecodes.get(host) ?? new SharedWork();
  hostDecodes.set(host, running);
  return running.run(`${id} ${window.startMs} ${window.maxMs}`, async () => {
    if (!host.media?.audio) throw new OstrelError('unavailable', needsDesktopText);
    const { pcm, durationMs, startMs, partial } = await host.media.audio({ fileId: id, mime, ...window });
    return { samples: pcm16ToFloat(pcm), sampleRate: audioLimits.sampleRate, durationMs, startMs, partial };
  });
}
