import { humanId } from '../../../../common/ids.ts';
import { callingAgentId } from '../../../../common/rpc.ts';
import { refuseNonMember } from '../../../org/chats/lines/send-line.ts';
import { messageSchedulePayload } from '../../../tasks/schedules/message-schedule-payload.ts';
import type { Handler } from '../../registrar.ts';

export const scheduleMessage: Handler<'messages.schedule'> = (params, { services, scope }) => {
  const conversationId = services.chats.require(params.conversationId).id;
  const agentId = callingAgentId(scope);
  if (agentId && !services.chats.isMember(conversationId, agentId)) refuseNonMember(conversationId);
  const { body, mentions, spec, priority, ultra } = params;
  const worded = messageSchedulePayload(services.secrets.redact(body), { mentions, priority, ultra });
  return services.scheduler.create({ ownerId: agentId ?? humanId, conversationId, spec, ...worded });
};
