import { feedbackMethods } from '../../../common/methods/feedback.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import { registrar } from '../registrar.ts';

const run = () => refuseNotBuilt('feedback');

export const registerFeedbackRpc = registrar(feedbackMethods, {
  'feedback.status': { agent: 'open', run },
  'feedback.context': { agent: 'message', run },
  'feedback.inboxList': { agent: 'open', secure: true, run },
  'feedback.inboxFetch': { agent: 'open', secure: true, run },
  'feedback.inboxRemove': { agent: 'message', secure: true, run },
  'feedback.inboxMark': { agent: 'message', secure: true, run },
  'feedback.inboxImage': { agent: 'open', secure: true, run },
  'feedback.inboxFile': { agent: 'open', secure: true, run },
  'feedback.setup': { agent: 'message', secure: true, run },
});
