import type { FeedbackReport, ReportImageMime } from '../feedback/feedback-report.ts';

export const reportMarks = ['done', 'irrelevant'] as const;
export type ReportMark = (typeof reportMarks)[number];

/** A report that the maker's team received. Its images and files are fetched one by one, by their place in the list. */
export interface InboxReport extends Omit<FeedbackReport, 'v' | 'images' | 'files'> {
  receivedAt: number;
  images?: { mime: ReportImageMime; size: number }[];
  files?: { name: string; mime: string; size: number }[];
  /** A marked report is deleted a week later. */
  handled?: { as: ReportMark; at: number };
}
