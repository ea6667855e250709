import { type EachField, eachField } from '../columns.ts';
import { firstChars } from '../text/cut-text.ts';
import { cleanMime, reportFileName } from './clean-file.ts';
import { type FeedbackReport, type ReportImage, reportLimits } from './feedback-report.ts';
import { sealOverhead } from './sealed-report.ts';

type Redact = (text: string) => string;

export class ReportTooLarge extends Error {
  constructor() {
    super('This report is too large to send.');
  }
}

/** The report's JSON text, ready to be sealed. Every text is redacted before it is cut. */
export function buildReport(report: Omit<FeedbackReport, 'v'>, redact: Redact): string {
  const { factChars, clientChars, diagnosticsChars, taskChars, sealedBytes } = reportLimits;
  const cut = (text: string, max = factChars) => firstChars(redact(text), max);
  const cutGiven = (text: string | undefined, max?: number) => (text === undefined ? undefined : cut(text, max));
  const { images = [] } = report;
  const files = (report.files ?? []).slice(0, reportLimits.files).map(({ name, mime, base64 }) => ({
    name: reportFileName(redact(name)),
    mime: cleanMime(mime),
    base64,
  }));
  const built: FeedbackReport = {
    v: 1,
    id: report.id,
    createdAt: report.createdAt,
    kind: report.kind,
    text: redact(report.text),
    appVersion: cut(report.appVersion),
    os: cut(report.os),
    view: cutGiven(report.view),
    fromAgent: report.fromAgent,
    client: cutGiven(report.client, clientChars),
    company: cutGiven(report.company),
    diagnostics: cutGiven(report.diagnostics, diagnosticsChars),
    clientDiagnostics: cutGiven(report.clientDiagnostics, diagnosticsChars),
    dictated: report.dictated,
    task: report.task && firstChars(report.task, taskChars),
    images: images.length > 0 ? images.map(({ mime, base64 }) => eachField<ReportImage>({ mime, base64 })) : undefined,
    files: files.length > 0 ? files : undefined,
  } satisfies EachField<FeedbackReport>;
  const text = JSON.stringify(built);
  if (new TextEncoder().encode(text).length + sealOverhead > sealedBytes) throw new ReportTooLarge();
  return text;
}
