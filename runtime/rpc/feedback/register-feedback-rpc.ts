import { feedbackMethods } from '../../../common/methods/feedback.ts';
import { registrar } from '../registrar.ts';
import {
  fetchInbox,
  getFeedbackStatus,
  getReportContext,
  getReportFile,
  getReportImage,
  listInbox,
  markReport,
  removeReport,
  setUpFeedback,
} from './feedback.ts';

export const registerFeedbackRpc = registrar(feedbackMethods, {
  'feedback.status': { agent: 'open', run: getFeedbackStatus },
  'feedback.context': { agent: 'message', run: getReportContext },
  'feedback.inboxList': { agent: 'open', secure: true, run: listInbox },
  'feedback.inboxFetch': { agent: 'open', secure: true, run: fetchInbox },
  'feedback.inboxRemove': { agent: 'message', secure: true, run: removeReport },
  'feedback.inboxMark': { agent: 'message', secure: true, run: markReport },
  'feedback.inboxImage': { agent: 'open', secure: true, run: getReportImage },
  'feedback.inboxFile': { agent: 'open', secure: true, run: getReportFile },
  // It replaces stored keys. The maker's team calls it from a terminal.
  'feedback.setup': { agent: 'accounts', script: 'settings', secure: true, run: setUpFeedback },
});
