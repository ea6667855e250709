import { asObject, asObjects, asText, isPlainObject } from '../../../../common/json.ts';
import {
  type DraftFile,
  emptyFeedbackDraft,
  type FeedbackDraft,
  isEmptyFeedback,
  type PaintMark,
} from './feedback-draft.ts';

/** What an earlier page kept of the form, which may have been an earlier version. Nothing when no work is in it. */
export function readStoredDraft(stored: unknown): FeedbackDraft | undefined {
  if (!isPlainObject(stored) || typeof stored.text !== 'string') return undefined;
  const draft: FeedbackDraft = {
    ...emptyFeedbackDraft,
    ...stored,
    marks: penMarks(stored.marks),
    photos: asObjects(stored.photos).flatMap(({ id, src, marks }) =>
      typeof id === 'string' && typeof src === 'string' ? { id, src, marks: penMarks(marks) } : [],
    ),
    files: draftFiles(stored.files),
    where: asObject(stored.where),
  };
  return isEmptyFeedback(draft) ? undefined : draft;
}

/** What the person wrote and painted, without the pictures and files themselves: small enough for local storage. */
export function draftWork({ shot: _, photos, files, ...work }: FeedbackDraft) {
  return { ...work, photos: photos.map(({ id, marks }) => ({ id, marks })), files: files.map(({ id }) => ({ id })) };
}

/** The newer work, with the pictures and files of the draft that was stored before it. */
export function joinDraftWork(work: unknown, stored: unknown): object {
  const { shot = null, photos, files } = asObject(stored);
  const contents = [...asObjects(photos), ...asObjects(files)];
  const whole = (parts: unknown) =>
    asObjects(parts).map((part) => ({ ...contents.find(({ id }) => id === part.id), ...part }));
  const newer = asObject(work);
  return { ...newer, shot, photos: whole(newer.photos), files: whole(newer.files) };
}

export function draftFiles(files: unknown): DraftFile[] {
  return asObjects(files).flatMap(({ id, name, mime, base64 }) => {
    if (typeof id !== 'string' || typeof name !== 'string' || typeof mime !== 'string' || !asText(base64)) return [];
    const content = asText(base64);
    return { id, name, mime, base64: content, size: base64Size(content) };
  });
}

function base64Size(base64: string): number {
  return Math.floor((base64.length * 3) / 4) - (/=*$/.exec(base64)?.[0].length ?? 0);
}

function penMarks(marks: unknown): PaintMark[] {
  return asObjects(marks).flatMap(({ tool, width, points }) =>
    tool === 'pen' && typeof width === 'number' && Array.isArray(points) ? { tool, width, points } : [],
  );
}
