import { feedbackMethods } from '../../../common/methods/feedback.ts';
import { type Handler, registrar } from '../registrar.ts';

/** Only the person's own windows on this PC are told that it receives. */
const getFeedbackStatus: Handler<'feedback.status'> = (_, { services, scope }) => {
  const { sending, receiving } = services.feedback.status();
  return { sending, receiving: receiving && scope.kind === 'owner' };
};

const getReportContext: Handler<'feedback.context'> = ({ text }, { services }) => services.feedback.context(text);

const listInbox: Handler<'feedback.inboxList'> = (_, { services }) => services.feedback.inbox.list();

const fetchInbox: Handler<'feedback.inboxFetch'> = (_, { services }) => services.feedback.inbox.fetch();

const removeReport: Handler<'feedback.inboxRemove'> = ({ id }, { services }) => {
  services.feedback.inbox.remove(id);
  return { ok: true };
};

const markReport: Handler<'feedback.inboxMark'> = ({ id, as }, { services }) => services.feedback.inbox.mark(id, as);

const getReportImage: Handler<'feedback.inboxImage'> = ({ id, index }, { services }) =>
  services.feedback.inbox.image(id, index);

const getReportFile: Handler<'feedback.inboxFile'> = ({ id, index }, { services }) =>
  services.feedback.inbox.file(id, index);

const setUpFeedback: Handler<'feedback.setup'> = (params, { services }) => services.feedback.setup({ ...params });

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
