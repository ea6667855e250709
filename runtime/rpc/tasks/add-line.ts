import { throwNotFound } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { Attachment } from '../../../common/records/message.ts';
import { addTaskLines, type LineRequest } from '../../tasks/quick-add/add-task-lines.ts';
import { personUploaded } from '../../visibility/person-uploads.ts';
import { personCanSeeTask } from '../../visibility/readable-tasks.ts';
import { taskForPerson } from '../../visibility/task-for-person.ts';
import { requirePerson } from '../callers/person-caller.ts';
import { readAttachments } from '../chats/messages/line-params.ts';
import type { Handler } from '../registrar.ts';

export const addLine: Handler<'tasks.addLine'> = (params, { services }) =>
  addTaskLines(services, readLineRequest(params, readAttachments(services, params.attachments)), humanId);

export const addPersonLine: Handler<'tasks.addLine'> = async (params, context) => {
  const { services } = context;
  const { id: personId } = requirePerson(context);
  rejectUnknownParams(sentOf(params), Object.keys(params));
  const fileOf = (fileId: string) => {
    const upload = personUploaded(services.db, personId, fileId) ?? rejectParam('attachments', 'files you uploaded');
    const file = services.files.get(fileId);
    return file && { ...file, ...upload };
  };
  const request = readLineRequest(params, readAttachments(services, params.attachments, { fileOf }));
  const { quest } = request;
  if (quest && !personCanSeeTask(services.db, personId, { id: quest })) throwNotFound('Task', { taskId: quest });
  const { tasks, failed } = await addTaskLines(services, request, personId);
  return { tasks: tasks.map((task) => taskForPerson(services, personId, task)), failed };
};

function readLineRequest({ text = '', ...rest }: ParamsOf<'tasks.addLine'>, attachments: Attachment[]): LineRequest {
  return { ...rest, text, attachments };
}
