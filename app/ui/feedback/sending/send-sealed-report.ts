import { buildReport, ReportTooLarge } from '../../../../common/feedback/build-report.ts';
import { createReportDocument } from '../../../../common/feedback/create-report-document.ts';
import {
  type FeedbackReport,
  isReportId,
  isReportImageMime,
  type ReportImage,
  reportLifeMs,
} from '../../../../common/feedback/feedback-report.ts';
import type { Receiver } from '../../../../common/feedback/receiver.ts';
import { sealReport } from '../../../../common/feedback/sealed-report.ts';
import type { ReportContext } from '../../../../common/methods/feedback.ts';
import { redactText } from '../../../../common/redaction/redact-text.ts';
import { appVersion } from '../../../../common/version.ts';
import { base64Of } from '../../data/files/base64.ts';
import { needsHttps } from '../../foundation/link/needs-https.ts';
import { limitedApp } from '../../foundation/platform.ts';
import type { QueuedReport } from '../report/queued-report.ts';

const postLimitMs = 20_000;

export class FeedbackSendError extends Error {
  override readonly name = 'FeedbackSendError';

  constructor(
    message: string,
    /** No later attempt can go better. */
    readonly refused: boolean,
  ) {
    super(message);
  }
}

/** Seals the report for the maker's team, and puts it into their mailbox without the runtime. */
export async function sendSealedReport(
  report: QueuedReport,
  receiver: Receiver | undefined,
  context?: ReportContext,
): Promise<void> {
  if (limitedApp) throw new FeedbackSendError('Feedback unavailable.', false);
  const problem = sendingProblem(receiver);
  if (!receiver || problem) refuse(problem);
  const sealed = await seal(report, receiver, context);
  if (!isReportId(report.clientId)) refuse('Invalid feedback id.');
  const letter = { id: report.clientId, sealed, expiresAt: report.at + reportLifeMs };
  const { answer } = await createReportDocument(receiver, letter, post).catch(() => ({ answer: 'trouble' }));
  if (answer === 'refused') refuse('The feedback mailbox refused this report.');
  if (answer === 'trouble') {
    throw new FeedbackSendError('Feedback could not be sent right now; it goes by itself later.', false);
  }
}

/** Why no report can leave this page, whatever it holds. */
export function sendingProblem(receiver: Receiver | undefined): string {
  if (!receiver) return 'Sending feedback is not set up in this version.';
  // Browsers encrypt nothing for a page that came without.
  return isSecureContext ? '' : needsHttps('Sending feedback');
}

async function seal(report: QueuedReport, receiver: Receiver, context?: ReportContext): Promise<string> {
  try {
    const record = new TextEncoder().encode(buildReport(reportRecord(report, context), redactText));
    return await base64Of(new Blob([await sealReport(receiver.publicKey, record)]));
  } catch (error) {
    refuse(error instanceof ReportTooLarge ? error.message : 'This browser cannot encrypt the report here.');
  }
}

function reportRecord(report: QueuedReport, context?: ReportContext): Omit<FeedbackReport, 'v'> {
  const { clientId, at, text, client, where, images = [], files, dictated, clientDiagnostics } = report;
  return {
    id: clientId,
    createdAt: at,
    text: context?.text || text,
    appVersion,
    os: client.split(' · ').slice(0, 2).join(' · '),
    client,
    view: where.view,
    clientDiagnostics,
    dictated,
    company: context?.company,
    diagnostics: context?.diagnostics,
    images: images.flatMap(reportImage),
    files,
  };
}

function reportImage(address: string): ReportImage[] {
  const [, mime, base64 = ''] = /^data:([^;,]+);base64,(.+)$/.exec(address) ?? [];
  return isReportImageMime(mime) ? [{ mime, base64 }] : [];
}

async function post(address: string, json: string): Promise<number> {
  const response = await fetch(address, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: json,
    credentials: 'omit',
    redirect: 'error',
    referrerPolicy: 'no-referrer',
    signal: AbortSignal.timeout(postLimitMs),
  });
  return response.status;
}

function refuse(message: string): never {
  throw new FeedbackSendError(message, true);
}
