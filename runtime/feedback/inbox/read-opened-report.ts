import { dropUndefined, type EachField, eachField } from '../../../common/columns.ts';
import { cleanMime, reportFileName } from '../../../common/feedback/clean-file.ts';
import {
  isReportImageMime,
  type ReportImageMime,
  reportKinds,
  reportLimits,
} from '../../../common/feedback/feedback-report.ts';
import { asNumber, asObject, asText, isPlainObject } from '../../../common/json.ts';
import type { InboxReport } from '../../../common/records/inbox-report.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { hasMark } from '../../../machine/files/byte-marks.ts';
import { imageSize } from '../../../machine/files/image-size.ts';

export interface OpenedReport {
  record: InboxReport;
  /** In the order of the record's lists. */
  images: Buffer[];
  files: Buffer[];
}

/** A few bytes can unfold into a picture that no page survives. */
const maxPixels = 50_000_000;

const taskPath = /^tasks\/[a-z\d][\w.-]*\.md$/i;
const companyWord = /^[a-z\d][a-z\d-]*$/;

const signatures: Record<ReportImageMime, (bytes: Buffer) => boolean> = {
  'image/png': (bytes) => hasMark(bytes, '\x89PNG\r\n\x1a\n'),
  'image/jpeg': (bytes) => bytes.length >= 4 && hasMark(bytes, '\xff\xd8\xff'),
  'image/webp': (bytes) => hasMark(bytes, 'RIFF') && hasMark(bytes, 'WEBP', 8),
};

type ImageFacts = NonNullable<InboxReport['images']>[number];
type FileFacts = NonNullable<InboxReport['files']>[number];

/** Anyone may have written the report: every field is checked and cut again. Nothing for one that says nothing. */
export function readOpenedReport(id: string, value: unknown, receivedAt: number): OpenedReport | undefined {
  const report = asObject(value);
  const text = given(report.text, reportLimits.textChars);
  if (report.v !== 1 || !text) return undefined;
  const { factChars, clientChars, diagnosticsChars, taskChars } = reportLimits;
  const sentImages = Array.isArray(report.images) ? report.images : [report.screenshot];
  const images = sentImages.slice(0, reportLimits.images).flatMap((image) => readReportImage(image) ?? []);
  const files = readReportFiles(report.files);
  const record: InboxReport = {
    id,
    receivedAt,
    text,
    createdAt: readTime(report.createdAt) ?? receivedAt,
    appVersion: given(report.appVersion, factChars) ?? '',
    os: given(report.os, factChars) ?? '',
    kind: reportKinds.find((kind) => kind === report.kind),
    view: given(report.view, factChars),
    fromAgent: report.fromAgent === true || undefined,
    client: given(report.client, clientChars)?.replace(/\s+/g, ' '),
    company: matching(companyWord, firstChars(asText(report.company), 64)),
    dictated: report.dictated === true || undefined,
    diagnostics: given(report.diagnostics, diagnosticsChars),
    clientDiagnostics: given(report.clientDiagnostics, diagnosticsChars),
    task: matching(taskPath, firstChars(asText(report.task), taskChars)),
    images:
      images.length > 0
        ? images.map(({ mime, bytes }) => eachField<ImageFacts>({ mime, size: bytes.length }))
        : undefined,
    files:
      files.length > 0
        ? files.map(({ name, mime, bytes }) => eachField<FileFacts>({ name, mime, size: bytes.length }))
        : undefined,
  } satisfies EachField<Omit<InboxReport, 'handled'>>;
  return { record: dropUndefined(record), images: bytesOf(images), files: bytesOf(files) };
}

function readReportImage(value: unknown): { mime: ReportImageMime; bytes: Buffer } | undefined {
  const { mime, base64 } = asObject(value);
  if (!isReportImageMime(mime) || typeof base64 !== 'string') return undefined;
  const bytes = Buffer.from(base64, 'base64');
  const { width, height } = imageSize(bytes, mime) ?? { width: 0, height: 0 };
  return signatures[mime](bytes) && width * height <= maxPixels ? { mime, bytes } : undefined;
}

/** Nothing for a number that no calendar has: a page could not show it. */
function readTime(value: unknown): number | undefined {
  const time = asNumber(value);
  return time === undefined || Number.isNaN(new Date(time).getTime()) ? undefined : time;
}

function readReportFiles(value: unknown): { name: string; mime: string; bytes: Buffer }[] {
  const files: { name: string; mime: string; bytes: Buffer }[] = [];
  let total = 0;
  for (const file of Array.isArray(value) ? value.slice(0, reportLimits.files) : []) {
    const bytes = isPlainObject(file) && Buffer.from(asText(file.base64), 'base64');
    if (!bytes || bytes.length === 0) continue;
    total += bytes.length;
    if (total > reportLimits.fileBytes) break;
    files.push({ name: reportFileName(asText(file.name)), mime: cleanMime(asText(file.mime)), bytes });
  }
  return files;
}

/** Nothing for a blank text. */
function given(value: unknown, max: number): string | undefined {
  const text = asText(value);
  return text.trim() ? firstChars(text, max) : undefined;
}

function matching(pattern: RegExp, text: string): string | undefined {
  return pattern.test(text) ? text : undefined;
}

function bytesOf(parts: { bytes: Buffer }[]): Buffer[] {
  return parts.map(({ bytes }) => bytes);
}
