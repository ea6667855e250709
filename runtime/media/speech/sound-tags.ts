// What the media tools need of sound tagging. It is not built yet.
import type { TimeSpan } from '../../../common/media/media-time.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { DecodedAudio } from '../audio/decode-recording.ts';

export interface SoundLabel {
  label: string;
  peak: number;
  coveredMs: number;
  spans: TimeSpan[];
}

export interface SoundReport extends TimeSpan {
  labels: SoundLabel[];
  /** The time limit ended the tagging early. */
  partial: boolean;
}

/** What to do about a sound model that is not downloaded: nothing, start the download, or wait for it too. */
type DownloadMode = 'never' | 'start' | 'wait';

const notBuiltNote = { note: 'No sounds: Not built yet: sound tagging.' };

export async function readySoundTagger(
  _context: ToolContext,
  _mode: DownloadMode,
): Promise<{ tagger: { unload(): void } } | { note: string }> {
  return notBuiltNote;
}

export async function tagSounds(
  _context: ToolContext,
  _audio: Pick<DecodedAudio, 'samples' | 'startMs'>,
  _mode: DownloadMode,
): Promise<{ report: SoundReport } | { note: string }> {
  return notBuiltNote;
}

export function soundFields(_report: SoundReport): { sounds: string[]; soundsSpan: string; soundsNote: string } {
  return refuseNotBuilt('soundFields');
}

export function soundLabelLines(_labels: SoundLabel[]): string[] {
  return refuseNotBuilt('soundLabelLines');
}
