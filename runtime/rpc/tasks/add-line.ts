import { throwNotFound } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { Attachment } from '../../../common/records/message.ts';
import { addTaskLines, type LineRequest } from '../../tasks/quick-add/add-task-lines.ts';
import { colleagueUploaded } from '../../visibility/colleague-uploads.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { taskForColleague } from '../../visibility/task-for-colleague.ts';
import { personOfCall, requireColleague } from '../callers/who-calls.ts';
import { readAttachments } from '../chats/messages/line-params.ts';
import type { Handler } from '../registrar.ts';

export const addLine: Handler<'tasks.addLine'> = async (params, context) => {
  const { services } = context;
  const request = readLineRequest(params, await readAttachments(services, undefined, params.attachments));
  return addTaskLines(services, request, personOfCall(context));
};

export const addColleagueLine: Handler<'tasks.addLine'> = async (params, context) => {
  const { services } = context;
  const { id: personId } = requireColleague(context);
  rejectUnknownParams(sentOf(params), Object.keys(params));
  const fileOf = (fileId: string) => {
    const upload = colleagueUploaded(services.db, personId, fileId) ?? rejectParam('attachments', 'files you uploaded');
    const file = services.files.get(fileId);
    return file && { ...file, ...upload };
  };
  const { quest } = params;
  if (quest && !colleagueCanSeeTask(services.db, personId, { id: quest })) throwNotFound('Task', { taskId: quest });
  const request = readLineRequest(params, await readAttachments(services, undefined, params.attachments, { fileOf }));
  const { tasks, failed } = await addTaskLines(services, request, personId);
  return { tasks: tasks.map((task) => taskForColleague(services, personId, task)), failed };
};

function readLineRequest({ text = '', ...rest }: ParamsOf<'tasks.addLine'>, attachments: Attachment[]): LineRequest {
  return { ...rest, text, attachments };
}
