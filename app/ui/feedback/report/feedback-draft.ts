import { signal } from '@preact/signals';
import { reportLimits } from '../../../../common/feedback/feedback-report.ts';

/** A stroke of the pen, in pixels of the fitted picture. */
export interface PaintMark {
  tool: 'pen';
  width: number;
  points: [x: number, y: number][];
}

export interface DraftPhoto {
  id: string;
  /** A data address. */
  src: string;
  marks: PaintMark[];
}

export interface DraftFile {
  id: string;
  name: string;
  mime: string;
  base64: string;
  size: number;
}

/** Where in the page a report was written. */
export interface ReportPlace {
  view?: string;
  conversationId?: string;
}

export interface FeedbackDraft {
  text: string;
  /** What the page looked like, as a data address; null when it could not be captured. */
  shot: string | null;
  withShot: boolean;
  /** Painted on the screenshot. */
  marks: PaintMark[];
  photos: DraftPhoto[];
  files: DraftFile[];
  where: ReportPlace;
  dictated: boolean;
  /** The phone's host had crashed. */
  diagnostics?: string;
  withDiagnostics: boolean;
  /** The picture that is shown large: a photo's id, or null for the screenshot. */
  onStage: string | null;
}

export const emptyFeedbackDraft: FeedbackDraft = {
  text: '',
  shot: null,
  withShot: true,
  marks: [],
  photos: [],
  files: [],
  where: {},
  dictated: false,
  withDiagnostics: true,
  onStage: null,
};

export const feedbackDraft = signal(emptyFeedbackDraft);
/** The draft whose report is being sent from the form. */
export const sendingDraft = signal<FeedbackDraft | null>(null);

export function changeFeedback(change: Partial<FeedbackDraft>): void {
  feedbackDraft.value = { ...feedbackDraft.peek(), ...change };
}

/** A screenshot alone is none of the person's work: it is taken whenever the form opens. */
export function isEmptyFeedback({ text, marks, photos, files, diagnostics }: FeedbackDraft): boolean {
  return !text.trim() && !diagnostics && marks.length + photos.length + files.length === 0;
}

export function hasFeedback(draft: FeedbackDraft): boolean {
  const { text, marks, photos, files, diagnostics, withDiagnostics } = draft;
  const painted = sendsShot(draft) && marks.length > 0;
  return !!text.trim() || painted || photos.length + files.length > 0 || (!!diagnostics && withDiagnostics);
}

export function sendsShot({ shot, withShot }: FeedbackDraft): boolean {
  return withShot && shot !== null;
}

export function hasPictureRoom(draft: FeedbackDraft): boolean {
  return draft.photos.length + Number(sendsShot(draft)) < reportLimits.images;
}

export function fileBytes({ files }: Pick<FeedbackDraft, 'files'>): number {
  return files.reduce((sum, { size }) => sum + size, 0);
}
