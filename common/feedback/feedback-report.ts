import { clamp } from '../clamp.ts';
import { hourMs } from '../time/durations.ts';

export const reportKinds = ['bug', 'idea', 'change', 'praise'] as const;
export type ReportKind = (typeof reportKinds)[number];

/** The types of a report's images, with their file extensions. */
export const imageExtensions = { 'image/png': 'png', 'image/jpeg': 'jpg', 'image/webp': 'webp' } as const;
export type ReportImageMime = keyof typeof imageExtensions;

export interface ReportImage {
  mime: ReportImageMime;
  base64: string;
}

export interface ReportFile {
  name: string;
  mime: string;
  base64: string;
}

/** What a sealed report holds, as JSON. A sender may be anyone, so the receiver believes none of it. */
export interface FeedbackReport {
  v: 1;
  id: string;
  createdAt: number;
  kind?: ReportKind;
  text: string;
  appVersion: string;
  os: string;
  view?: string;
  fromAgent?: true;
  /** The window or phone that a person's report came from. */
  client?: string;
  company?: string;
  diagnostics?: string;
  clientDiagnostics?: string;
  dictated?: true;
  /** The maker's text that gave the agent its task, such as "tasks/welcome.md". */
  task?: string;
  images?: readonly ReportImage[];
  files?: readonly ReportFile[];
}

export const reportLimits = {
  sealedBytes: 950_000,
  images: 6,
  /** Shared by all images, after what the files take of it. */
  imageBytes: 600_000,
  files: 4,
  fileBytes: 400_000,
  textChars: 20_000,
  factChars: 120,
  clientChars: 400,
  diagnosticsChars: 12_000,
  taskChars: 200,
};

/** A letter in the mailbox, a report that waits to be sent and an unreadable letter kept aside live this long. */
export const reportLifeMs = 720 * hourMs;

export function isReportId(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{1,64}$/.test(value);
}

export function isReportImageMime(value: unknown): value is ReportImageMime {
  return typeof value === 'string' && Object.hasOwn(imageExtensions, value);
}

/** By this the person, an agent and the maker name a sent report. */
export function reportNumber(id: string): string {
  return id
    .replace(/[^a-z\d]/gi, '')
    .slice(0, 8)
    .toUpperCase();
}

/** The bytes that each of so many images may take. */
export function imageBudget(images: number, fileBytes = 0): number {
  const left = reportLimits.imageBytes - clamp(fileBytes, 0, reportLimits.fileBytes);
  return Math.floor(left / clamp(images, 1, reportLimits.images));
}
