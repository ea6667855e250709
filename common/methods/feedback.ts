import { isReportId, type ReportImageMime, reportLimits } from '../feedback/feedback-report.ts';
import type { Receiver } from '../feedback/receiver.ts';
import { is } from '../fields/is.ts';
import { rejectParam } from '../fields/params.ts';
import { type InboxReport, type ReportMark, reportMarks } from '../records/inbox-report.ts';
import { method, reading, repeatable } from './method.ts';

export interface FeedbackStatus {
  /** This build knows where reports go. */
  sending: boolean;
  /** This PC opens the reports of others. */
  receiving: boolean;
}

/** What only the runtime can add to a report that a page sends. */
export interface ReportContext {
  text: string;
  company?: string;
  /** Where the person has technical details added. */
  diagnostics?: string;
}

export interface InboxFetch {
  added: number;
  unreadable: number;
  /** Further letters wait for the next fetch. */
  more: boolean;
  total: number;
}

export interface ReceiverSetup {
  publicKey: string;
  project: string;
  createdKey: boolean;
  /** Written by a development build alone. */
  receiverFile?: string;
  receiver: Receiver;
  /** For the person to publish as the store's rules. */
  rules: string;
}

const id = is.text(64).map((value, key) => (isReportId(value) ? value : rejectParam(key, 'a report id')));

const mark = is
  .field<ReportMark | null>({}, (params, key) => {
    const value = params[key];
    const isMark = value === null || reportMarks.some((known) => known === value);
    return isMark ? (value as ReportMark | null) : rejectParam(key, '"done", "irrelevant" or null');
  })
  .unlisted();

export const feedbackMethods = {
  'feedback.status': reading<FeedbackStatus>().takes('Whether feedback can be sent from here, and is received here.'),
  'feedback.context': reading<ReportContext>().takesOnly(
    "A report's text without secrets, and the company's word. It stores and sends nothing.",
    { text: is.lines(reportLimits.textChars) },
  ),
  'feedback.inboxList': reading<InboxReport[]>().takesOnly("The reports in the maker's inbox, newest received first."),
  'feedback.inboxFetch': repeatable<InboxFetch>().takesOnly("Fetches new reports from the maker's mailbox."),
  'feedback.inboxRemove': repeatable().takesOnly('Deletes a report here and in the mailbox.', { id }),
  'feedback.inboxMark': repeatable<InboxReport>().takesOnly(
    'Marks a report as handled, so that it is deleted in 7 days; null clears the mark.',
    { id, as: mark },
  ),
  'feedback.inboxImage': reading<{ mime: ReportImageMime; dataBase64: string }>().takesOnly('An image of a report.', {
    id,
    index: is.integer(0, reportLimits.images - 1),
  }),
  'feedback.inboxFile': reading<{ name: string; mime: string; dataBase64: string }>().takesOnly('A file of a report.', {
    id,
    index: is.integer(0, reportLimits.files - 1),
  }),
  'feedback.setup': method<ReceiverSetup>().takesOnly("Makes this PC of the maker's team receive feedback.", {
    project: is.text(30),
    apiKey: is.text(100),
    serviceAccountPath: is.text(1024),
    rotate: is.boolean.maybe(),
  }),
};
