import type { Handler } from '../registrar.ts';

/** Only the person's own windows on this PC are told that it receives. */
export const getFeedbackStatus: Handler<'feedback.status'> = (_, { services, scope }) => {
  const { sending, receiving } = services.feedback.status();
  return { sending, receiving: receiving && scope.kind === 'owner' };
};

export const getReportContext: Handler<'feedback.context'> = ({ text }, { services }) =>
  services.feedback.context(text);

export const listInbox: Handler<'feedback.inboxList'> = (_, { services }) => services.feedback.inbox.list();

export const fetchInbox: Handler<'feedback.inboxFetch'> = (_, { services }) => services.feedback.inbox.fetch();

export const removeReport: Handler<'feedback.inboxRemove'> = ({ id }, { services }) => {
  services.feedback.inbox.remove(id);
  return { ok: true };
};

export const markReport: Handler<'feedback.inboxMark'> = ({ id, as }, { services }) =>
  services.feedback.inbox.mark(id, as);

export const getReportImage: Handler<'feedback.inboxImage'> = ({ id, index }, { services }) =>
  services.feedback.inbox.image(id, index);

export const getReportFile: Handler<'feedback.inboxFile'> = ({ id, index }, { services }) =>
  services.feedback.inbox.file(id, index);

export const setUpFeedback: Handler<'feedback.setup'> = (params, { services }) =>
  services.feedback.setup({ ...params });
