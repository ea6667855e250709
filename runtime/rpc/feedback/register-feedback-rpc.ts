import { feedbackMethods } from '../../../common/methods/feedback.ts';
import { registrar } from '../registrar.ts';

export const registerFeedbackRpc = registrar(feedbackMethods, {});
