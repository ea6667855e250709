import { throwNotFound } from '../../../common/errors.ts';
import {
  type Params,
  readEnum,
  readId,
  readOptionalId,
  readOptionalObject,
  readOptionalString,
  readOptionalStringList,
  readParams,
  readString,
  rejectParam,
  rejectUnknownParams,
} from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import type { Attachment } from '../../../common/records/message.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { personUploaded } from '../../sync/visibility/person-uploads.ts';
import { personCanSeeTask } from '../../sync/visibility/readable-tasks.ts';
import { taskForPerson } from '../../sync/visibility/task-for-person.ts';
import { addTaskLines, type LineRequest } from '../../tasks/quick-add/add-task-lines.ts';
import type { LineFrom } from '../../tasks/quick-add/line-origin.ts';
import { maxQuickText } from '../../tasks/quick-add/quick-task.ts';
import { requirePerson } from '../callers/person-caller.ts';
import { readAttachments } from '../chats/messages/line-params.ts';
import { is, nullable, takesOnly } from '../schema.ts';
import { readTaskTime } from './task-params.ts';

const lineKeys = {
  text: nullable(is.text()),
  clientId: is.text(),
  attachments: nullable(is.list()),
  quest: nullable(is.id),
  slotAt: nullable(is.integer()),
  picked: nullable(is.text()),
  dropped: nullable(is.list()),
  from: { description: '"phone", "float", {chat: id} or {message: id}.' },
};

const description = 'Makes a to-do or task of each line of a text; a time phrase in it gives the time.';

export function registerAddLineRpc(registry: RpcRegistry): void {
  const params = takesOnly(description, lineKeys, ['clientId']);
  registry.add('tasks.addLine', { agent: 'open', params }, (given, { services }) =>
    addTaskLines(services, readLineRequest(given, readAttachments(services, given)), humanId),
  );
}

export async function addPersonLine(raw: unknown, context: RpcContext) {
  const { services } = context;
  const { id: personId } = requirePerson(context);
  const params = readParams(raw);
  rejectUnknownParams(params, Object.keys(lineKeys));
  const fileOf = (fileId: string) => {
    const upload = personUploaded(services.db, personId, fileId) ?? rejectParam('attachments', 'files you uploaded');
    const file = services.files.get(fileId);
    return file && { ...file, ...upload };
  };
  const request = readLineRequest(params, readAttachments(services, params, { fileOf }));
  const { quest } = request;
  if (quest && !personCanSeeTask(services.db, personId, { id: quest })) throwNotFound('Task', { taskId: quest });
  const { tasks, failed } = await addTaskLines(services, request, personId);
  return { tasks: tasks.map((task) => taskForPerson(services, personId, task)), failed };
}

function readLineRequest(params: Params, attachments: Attachment[]): LineRequest {
  return {
    text: readOptionalString(params, 'text', { max: maxQuickText, multiline: true, allowEmpty: true }) ?? '',
    clientId: readString(params, 'clientId', { max: 100 }),
    attachments,
    quest: readOptionalId(params, 'quest'),
    slotAt: readTaskTime(params, 'slotAt'),
    picked: readOptionalString(params, 'picked', { max: 200 }),
    dropped: readOptionalStringList(params, 'dropped', { maxItems: 20, max: 200 }),
    from: readLineFrom(params),
  };
}

function readLineFrom(params: Params): LineFrom | undefined {
  if (typeof params.from === 'string') return readEnum(params, 'from', ['phone', 'float']);
  const from = readOptionalObject(params, 'from');
  if (!from) return undefined;
  rejectUnknownParams(from, ['chat', 'message'], 'from');
  if (from.chat === undefined) return { message: readId(from, 'message') };
  return typeof from.chat === 'string' && from.message === undefined
    ? { chat: readId(from, 'chat') }
    : rejectParam('from', 'one of phone, float, { chat } or { message }');
}
