import { readDictationMarks } from '../../../common/dictation/read-dictation-marks.ts';
import { errorText } from '../../../common/errors.ts';
import type { HeardInPart, Hearing } from '../../../common/records/hearing.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { FileRepo } from '../store/file-repo.ts';
import { clearPaidMark } from './paid-marks.ts';

/** As it was heard, with its dictation marks. */
export function cachedTranscript(db: Database, fileId: string): string | undefined {
  return new FileRepo(db).cachedText(fileId) || undefined;
}

export function transcriptText(db: Database, fileId: string): string | undefined {
  return readDictationMarks(cachedTranscript(db, fileId) ?? '').text.trim() || undefined;
}

export function storeTranscript(services: Services, fileId: string, hearing: Hearing): void {
  const { db, log } = services;
  if (!readDictationMarks(hearing.text).text.trim()) return;
  try {
    new FileRepo(db).setText(fileId, withPartialNote(hearing.text, hearing.partial));
    clearPaidMark(services, fileId);
  } catch (error) {
    log.debug('transcript not stored', { fileId, error: errorText(error) });
  }
}

export function withPartialNote(text: string, partial?: HeardInPart): string {
  return partial ? `${partialNote(partial)}\n${text}` : text;
}

function partialNote({ heardMs, durationMs }: HeardInPart): string {
  const [heard, whole] = [Math.max(1, Math.round(heardMs / minuteMs)), Math.round(durationMs / minuteMs)];
  const recording = whole > heard ? `${whole}-minute recording` : 'recording';
  return heard === 1
    ? `[Only the first minute of this ${recording} is transcribed.]`
    : `[Only the first ${heard} minutes of this ${recording} are transcribed.]`;
}
