import { randomUUID } from 'node:crypto';
import { arch, release } from 'node:os';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { buildReport, ReportTooLarge } from '../../../common/feedback/build-report.ts';
import {
  isReportImageMime,
  type ReportImage,
  type ReportKind,
  reportLimits,
} from '../../../common/feedback/feedback-report.ts';
import { sealReport } from '../../../common/feedback/sealed-report.ts';
import { readReceiver } from '../../outside/receiver.ts';
import type { Services } from '../../services.ts';
import { redactForMaker } from '../redact-for-maker.ts';
import { notSent, tooLargeText } from './post-feedback-document.ts';

export interface AgentReport {
  kind: ReportKind;
  text: string;
  company?: string;
  /** The maker's own text that gave the agent its task. */
  task?: string;
  /** Stored images. */
  imageFileIds?: readonly string[];
}

const imagesTooLarge = 'The images are too large to send; use fewer or smaller images.';

/** Seals an agent's report to the maker and sends it, or keeps it until there is a connection. */
export async function sendAgentReport(
  services: Services,
  { imageFileIds = [], ...report }: AgentReport,
): Promise<{ id: string; queued?: true }> {
  const receiver = readReceiver(services);
  if (!receiver) throw notSent('not_set_up', 'Sending feedback is not set up in this version.');
  const id = randomUUID();
  const facts = {
    id,
    createdAt: services.clock.now(),
    fromAgent: true,
    appVersion: services.host.app.version,
    os: `${process.platform} ${release()} ${arch()}`,
    images: await reportImagesFromFiles(services, imageFileIds),
  } as const;
  const text = reportText(services, { ...report, ...facts });
  const sealed = await sealReport(receiver.publicKey, new TextEncoder().encode(text));
  const outcome = await services.feedback.outbox.send(receiver, id, sealed);
  return outcome === 'queued' ? { id, queued: true } : { id };
}

function reportText(services: Services, report: Parameters<typeof buildReport>[0]): string {
  try {
    return buildReport(report, (text) => redactForMaker(services, text));
  } catch (error) {
    if (error instanceof ReportTooLarge) throwBadRequest(report.images?.length ? imagesTooLarge : tooLargeText);
    throw error;
  }
}

async function reportImagesFromFiles(
  { files }: Pick<Services, 'files'>,
  ids: readonly string[],
): Promise<ReportImage[]> {
  const images: ReportImage[] = [];
  let size = 0;
  for (const id of ids) {
    const file = files.get(id);
    if (!file) throw new OstrelError('not_found', 'An attached image was not found.');
    const { mime } = file;
    if (!isReportImageMime(mime)) throwBadRequest('Attach PNG, JPEG or WebP images.');
    // In base64, a third more.
    if (((size += file.size) * 4) / 3 > reportLimits.sealedBytes) throwBadRequest(imagesTooLarge);
    images.push({ mime, base64: (await files.read(id)).toString('base64') });
  }
  return images;
}
