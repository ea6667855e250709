import { dropUndefined } from '../../../../common/columns.ts';
import {
  type Params,
  readOptionalBoolean,
  readOptionalEnum,
  readOptionalNumber,
  readOptionalString,
  readParams,
  readString,
  rejectParam,
} from '../../../../common/fields/params.ts';
import type { Attachment, Message } from '../../../../common/records/message.ts';
import type { Services } from '../../../services.ts';

export const maxBodyLength = 100_000;
export const maxAttachments = 20;
export const priorities = ['normal', 'important'] as const;

const maxDurationMs = 604_800_000;

/** With `fromStore`, names and durations are the store's alone. `fileOf` is the store as the caller may use it. */
export function readAttachments(
  services: Services,
  params: Params,
  { max = maxAttachments, fromStore = false, fileOf = (fileId: string) => services.files.get(fileId) } = {},
): Attachment[] {
  const entries = params.attachments ?? [];
  if (!Array.isArray(entries) || entries.length > max)
    rejectParam('attachments', `a list of at most ${max} attachments`);
  return entries.map(readParams).map((entry) => {
    const file = fileOf(readString(entry, 'fileId', { max: 64 }));
    if (!file) rejectParam('attachments', 'files uploaded with files.upload');
    const given = fromStore ? {} : entry;
    const { id: fileId, mime, size, width, height } = file;
    const name = readOptionalString(given, 'name', { max: 200 }) ?? file.name;
    const durationMs =
      file.durationMs ?? readOptionalNumber(given, 'durationMs', { integer: false, min: 0, max: maxDurationMs });
    return dropUndefined({ fileId, name, mime, size, width, height, durationMs });
  });
}

export function readLineLevel(params: Params): Partial<Pick<Message, 'priority' | 'silent'>> {
  const priority = readOptionalEnum(params, 'priority', priorities);
  const silent = readOptionalBoolean(params, 'silent') || undefined;
  if (silent && priority === 'important') rejectParam('silent', 'either silent or priority important, not both');
  return { priority, silent };
}

/** A model id, or "auto". */
export function isModelChoice(value: unknown): value is string {
  return typeof value === 'string' && /^[\w.:/@+~=,-]{1,200}$/.test(value);
}

export function readModelChoice(params: Params): string | undefined {
  const model = params.model ?? undefined;
  return model === undefined || isModelChoice(model) ? model : rejectParam('model', 'a model id or auto');
}
