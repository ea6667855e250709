import {
  readId,
  readOptionalBoolean,
  readOptionalId,
  readOptionalNumber,
  rejectParam,
} from '../../../common/fields/params.ts';
import { isPlainObject } from '../../../common/json.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { maxPreviewTimes, nextFireTimes } from '../../../common/schedules/next-fire-times.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is, nullable, takes, takesOnly } from '../schema.ts';
import { updateSchedule, updateScheduleParams } from './update-schedule.ts';

const specForms = 'a schedule spec ({at} | {cron} | {everyMs} | {times})';

const listParams = takes('Lists reminders and scheduled messages; with all, the paused and ended ones too.', {
  conversationId: nullable(is.id),
  ownerId: nullable(is.id),
  all: nullable(is.boolean),
});

const previewParams = takesOnly('Gives the next fire times of a rule without storing anything.', {
  spec: { description: `Required: ${specForms}.` },
  count: nullable(is.integer(1)),
  runs: nullable(is.integer(0)),
});

const deleteParams = takes('Deletes a reminder or a scheduled message.', { id: is.id }, ['id']);

export function registerSchedulesRpc(registry: RpcRegistry): void {
  registry.add('schedules.list', { agent: 'open', params: listParams }, (params, { services, scope }) => {
    const schedules = services.scheduler.list({
      conversationId: readOptionalId(params, 'conversationId'),
      ownerId: readOptionalId(params, 'ownerId'),
    });
    const all = readOptionalBoolean(params, 'all') ?? !callingAgentId(scope);
    return all ? schedules : schedules.filter(({ active }) => active);
  });

  registry.add('schedules.update', { agent: 'open', params: updateScheduleParams }, updateSchedule);

  registry.add('schedules.preview', { agent: 'open', params: previewParams }, (params, { services }) => {
    if (!isPlainObject(params.spec)) rejectParam('spec', specForms);
    const count = readOptionalNumber(params, 'count', { min: 1, max: maxPreviewTimes });
    const runs = readOptionalNumber(params, 'runs', { min: 0 });
    return { times: nextFireTimes(params.spec, services.clock.now(), { count, runs }) };
  });

  registry.add('schedules.delete', { agent: 'open', params: deleteParams }, (params, { services: { scheduler } }) => {
    scheduler.remove(scheduler.require(readId(params)).id);
    return { ok: true };
  });
}
