import { letOtherModel } from '../../turns/route/let-other-model.ts';
import type { Handler } from '../registrar.ts';

export const letOther: Handler<'models.letOther'> = ({ agentId, conversationId }, { services }) => {
  letOtherModel(services, agentId, conversationId);
  return { ok: true };
};
