import { imageBudget, type ReportFile } from '../../../../common/feedback/feedback-report.ts';
import { isPlainObject } from '../../../../common/json.ts';
import { activeChatId, route } from '../../foundation/routes/router.ts';
import { clientDescription } from './client-description.ts';
import {
  emptyFeedbackDraft,
  type FeedbackDraft,
  fileBytes,
  type PaintMark,
  type ReportPlace,
  sendsShot,
} from './feedback-draft.ts';
import { fitImageForReport } from './fit-image.ts';
import { draftFiles } from './stored-draft.ts';

/** A report on its way. It waits in this browser until the mailbox has it. */
export interface QueuedReport {
  clientId: string;
  at: number;
  text: string;
  where: ReportPlace;
  client: string;
  /** JPEG data addresses. */
  images?: string[];
  files?: ReportFile[];
  dictated?: true;
  clientDiagnostics?: string;
}

/** The mailbox takes no report without words. */
const noWords = '(No words – see what is attached.)';

export function isQueuedReport(value: unknown): value is QueuedReport {
  return (
    isPlainObject(value) &&
    typeof value.clientId === 'string' &&
    typeof value.at === 'number' &&
    typeof value.text === 'string'
  );
}

export function buildQuickReport(text: string, where = currentPlace()): QueuedReport {
  return {
    clientId: newReportClientId(),
    at: Date.now(),
    text: text.trim(),
    where,
    client: clientDescription(),
  };
}

export async function buildPageReport(draft: FeedbackDraft): Promise<QueuedReport> {
  const { text, where, files, dictated, diagnostics, withDiagnostics } = draft;
  const shot = sendsShot(draft) ? [{ src: draft.shot ?? '', marks: draft.marks }] : [];
  const pictures: { src: string; marks: PaintMark[] }[] = [...shot, ...draft.photos];
  const budget = imageBudget(pictures.length, fileBytes(draft));
  const images = await Promise.all(pictures.map(({ src, marks }) => fitImageForReport(src, marks, budget)));
  return {
    ...buildQuickReport(text.trim() || noWords, where.view ? where : undefined),
    ...(images.length > 0 && { images }),
    ...(files.length > 0 && { files: files.map(({ name, mime, base64 }) => ({ name, mime, base64 })) }),
    ...(dictated && text.trim() && { dictated: true }),
    ...(diagnostics && withDiagnostics && { clientDiagnostics: diagnostics }),
  };
}

/** For the form again. The paint is part of the pictures by now. */
export function reportToDraft(report: QueuedReport): FeedbackDraft {
  const { clientId, text, where, images = [], files = [], dictated = false, clientDiagnostics } = report;
  const photos = images.map((src, index) => ({ id: `${clientId}-${index}`, src, marks: [] }));
  return {
    ...emptyFeedbackDraft,
    text: text === noWords ? '' : text,
    photos,
    onStage: photos[0]?.id ?? null,
    files: draftFiles(files.map((file, index) => ({ ...file, id: `${clientId}-f${index}` }))),
    where,
    dictated,
    diagnostics: clientDiagnostics,
  };
}

export function currentPlace(): ReportPlace {
  const { view } = route.peek();
  const conversationId = activeChatId.peek();
  return conversationId ? { view, conversationId } : { view };
}

function newReportClientId(): string {
  const random = crypto.getRandomValues(new Uint8Array(12));
  const digits = Array.from(random, (byte) => byte.toString(16).padStart(2, '0')).join('');
  return `fc-${Date.now().toString(36)}-${digits}`;
}
