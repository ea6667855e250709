import { OstrelError } from '../../../../common/errors.ts';
import { soundModel } from '../../../../common/models/helper-speech-models.ts';
import { downloadMb } from '../../../../common/models/model-download.ts';
import { raceAbort } from '../../../../common/race-abort.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import type { DecodedAudio } from '../../audio/decode-recording.ts';
import type { SoundReport } from './sound-labels.ts';
import { type SoundTagger, taggingStoppedText } from './sound-tagger.ts';

/** What to do about a sound model that is not downloaded: nothing, start the download, or wait for it too. */
type DownloadMode = 'never' | 'start' | 'wait';

const downloadWaitMs = 90 * secondMs;
const callAgain = 'call again in a minute for the sounds.';

export async function readySoundTagger(
  context: ToolContext,
  mode: DownloadMode,
): Promise<{ tagger: SoundTagger } | { note: string }> {
  const { localSpeech, log } = context.services;
  const { tagger } = localSpeech;
  const [label, size] = [soundModel.label, `${downloadMb(soundModel)} MB`];
  if (tagger.installed) return { tagger };
  if (mode === 'never') return { note: `The local sound model (${label}) is not downloaded yet.` };
  if (mode === 'start') {
    void guardedAsync(log, 'sound model download failed', () => tagger.ensure());
    return { note: `The local sound model (${label}, ${size}) is being downloaded once; ${callAgain}` };
  }
  context.status(`downloading the sound model (${size}, once)`);
  try {
    const isDone = await waitAtMost(downloadWaitMs, raceAbort(context.signal, tagger.ensure()));
    return isDone ? { tagger } : { note: `The local sound model is still downloading; ${callAgain}` };
  } catch (error) {
    return noSounds(context, error, 'the sound model could not be downloaded.');
  }
}

/** Never throws: the rest of a tool's answer stands without the sounds. */
export async function tagSounds(
  context: ToolContext,
  { samples, startMs }: Pick<DecodedAudio, 'samples' | 'startMs'>,
  mode: DownloadMode,
): Promise<{ report: SoundReport } | { note: string }> {
  const ready = await readySoundTagger(context, mode);
  if ('note' in ready) return ready;
  const { signal } = context;
  context.status('recognising sounds');
  try {
    return { report: await raceAbort(signal, ready.tagger.tag(samples, { startMs, signal })) };
  } catch (error) {
    return noSounds(context, error, 'the sound model failed.');
  }
}

function noSounds({ signal }: ToolContext, error: unknown, fallback: string): { note: string } {
  if (signal.aborted) return { note: taggingStoppedText };
  return { note: `No sounds: ${error instanceof OstrelError ? error.message : fallback}` };
}
