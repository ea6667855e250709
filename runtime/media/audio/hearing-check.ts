import { baseType } from '../../../common/media/mime-type.ts';
import { audioLimits } from '../../../common/sound/pcm.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { audioKind } from './audio-kind.ts';

export const needsDesktopText = 'Only WAV recordings can be heard here; this format needs the desktop app.';

export type HearingCheck = { ok: false; reason: string } | { ok: true; partial?: true; note?: string };

/** Whether a file can be heard at all, asked before any work starts. */
export function hearingCheck(
  { mime, name, durationMs }: { mime: string; name: string; durationMs?: number },
  hearsCompressed: boolean,
): HearingCheck {
  const kind = audioKind(mime, name);
  if (!kind) {
    const type = baseType(mime) || 'unknown';
    const reason = `This file type (${type}) cannot be played here; send it as MP3, M4A, OGG, WAV, WebM, MP4 or MOV.`;
    return { ok: false, reason };
  }
  if (kind === 'host' && !hearsCompressed) return { ok: false, reason: needsDesktopText };
  if (durationMs !== undefined && durationMs <= 0) return { ok: false, reason: 'This file has no sound to hear.' };
  if (durationMs === undefined || durationMs <= audioLimits.maxMs) return { ok: true };
  const note = `only the first 20 minutes of this ${Math.round(durationMs / minuteMs)}-minute recording are heard`;
  return { ok: true, partial: true, note };
}
