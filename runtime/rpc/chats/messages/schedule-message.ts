import {
  readId,
  readOptionalBoolean,
  readOptionalEnum,
  readOptionalIdList,
  readString,
  rejectParam,
} from '../../../../common/fields/params.ts';
import { humanId } from '../../../../common/ids.ts';
import { isPlainObject } from '../../../../common/json.ts';
import { callingAgentId } from '../../../../common/rpc.ts';
import { refuseNonMember } from '../../../org/chats/lines/send-line.ts';
import type { RpcRegistry } from '../../../server/rpc/rpc-registry.ts';
import { messageSchedulePayload } from '../../../tasks/schedules/message-schedule-payload.ts';
import { is, nullable, takesOnly } from '../../schema.ts';
import { maxBodyLength, priorities } from './line-params.ts';

const levels = [...priorities, 'silent'] as const;

const scheduleParams = takesOnly('Schedules a line of the caller, once or repeating.', {
  conversationId: is.id,
  body: is.text(),
  spec: is.object(),
  mentions: nullable(is.list(is.text(), 50)),
  priority: nullable(is.oneOf(levels)),
  ultra: nullable(is.boolean),
});

export function addScheduleMessage(registry: RpcRegistry): void {
  registry.add('messages.schedule', { agent: 'open', params: scheduleParams }, (params, { services, scope }) => {
    const conversationId = services.chats.require(readId(params, 'conversationId')).id;
    const agentId = callingAgentId(scope);
    if (agentId && !services.chats.isMember(conversationId, agentId)) refuseNonMember(conversationId);
    const body = readString(params, 'body', { max: maxBodyLength, multiline: true });
    const mentions = readOptionalIdList(params, 'mentions', 50);
    const { spec } = params;
    if (!isPlainObject(spec)) rejectParam('spec', 'a schedule spec ({at} | {cron} | {everyMs} | {times})');
    const priority = readOptionalEnum(params, 'priority', levels);
    const worded = messageSchedulePayload(body, { mentions, priority, ultra: readOptionalBoolean(params, 'ultra') });
    return services.scheduler.create({ ownerId: agentId ?? humanId, conversationId, spec, ...worded });
  });
}
