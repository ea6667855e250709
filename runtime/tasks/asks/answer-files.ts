import { answerFields, answerWords, fileLabel, namesStoredFile } from '../../../common/blocks/answers/answer-values.ts';
import { maxAnswerFiles } from '../../../common/chats/line-limits.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText, throwBadRequest } from '../../../common/errors.ts';
import { isFileId } from '../../../common/ids.ts';
import { isPlainObject, type JsonObject, ownValue, trimmed } from '../../../common/json.ts';
import { type Attachment, attachmentOf } from '../../../common/records/message.ts';
import type { Evidence } from '../../../common/records/task.ts';
import { appAnchor } from '../../../common/tasks/app-anchor.ts';
import { cleanFileName } from '../../media/store/clean-file-name.ts';
import { blockFilesOf, referencedFileIds } from '../../org/chats/files/block-files.ts';
import type { Services } from '../../services.ts';

export interface AnswerFile {
  attachment: Attachment;
  /** The file's path on this PC. */
  path?: string;
}

/** What others get of the photos that an answer hands in, by the ids that it names. */
export type AnswerPhotos = ReadonlyMap<string, Attachment>;

/** The stored files that an answer hands in; those that the store does not have are passed over. */
export function answerFiles(
  services: Services,
  answer: unknown,
  widget?: JsonObject,
  photos?: AnswerPhotos,
): AnswerFile[] {
  const recordedMime = widget?.type === 'record' ? recordingMime(answerFields(answer).mime) : undefined;
  const ids = [...new Set(handedInIds(services, answer, widget))];
  const handed = ids.flatMap((id) => givenNames(answer, id).map((name) => ({ id, name })));
  if (handed.length > maxAnswerFiles) throwBadRequest(`An answer can carry ${maxAnswerFiles} files.`);
  return handed.flatMap(({ id, name }) => {
    const file = services.files.get(id);
    if (!file) return [];
    const mime = recordingMime(file.mime) ?? recordedMime ?? file.mime;
    const stored = photos?.get(id) ?? attachmentOf({ ...file, id, mime });
    const attachment = name ? { ...stored, name: cleanFileName(name) } : stored;
    return dropUndefined({ attachment, path: localPath(services, attachment.fileId) });
  });
}

/** What an upload was called here. Files of the same content have one id, and each its own name. */
function givenNames(answer: unknown, id: string): (string | undefined)[] {
  const { files, names } = answerFields(answer);
  if (!Array.isArray(files) || !Array.isArray(names)) return [undefined];
  const given = files.flatMap((file, place) => (trimmed(file) === id && trimmed(names[place])) || []);
  return given.length > 0 ? [...new Set(given)] : [undefined];
}

/** The answer as it is stored: it names what others get. */
export function namingPhotos(answer: unknown, photos: AnswerPhotos = new Map()): unknown {
  if (photos.size === 0) return answer;
  return JSON.parse(JSON.stringify(answer), (_key, value) => photos.get(value)?.fileId ?? value);
}

/** What a to-do that is closed by this answer cites: its files, else the paths it names, else its summary. */
export function answerEvidence(summary: string, files: AnswerFile[], answer: unknown): Evidence[] {
  if (files.length > 0)
    return files.map(({ attachment }) => ({ kind: 'file', label: attachment.name, ref: attachment.fileId }));
  const paths = namedFiles(answerFields(answer)).filter((reference) => !namesStoredFile(reference));
  if (paths.length > 0) return paths.map((ref) => ({ kind: 'file', label: fileLabel(ref) ?? ref, ref }));
  return [{ kind: 'note', label: summary }];
}

function handedInIds(services: Services, answer: unknown, widget: JsonObject = {}): string[] {
  const app = appAnchor(widget);
  if (app) return referencedFileIds(answer, blockFilesOf(services, app.messageId, app.index).ids);
  if (!isPlainObject(answer)) return [];
  return [...namedFiles(answer), ...(widget.type === 'form' ? fileFieldValues(widget, answer) : [])].filter(isFileId);
}

function namedFiles({ file, files }: JsonObject): string[] {
  return [file, files].flatMap(answerWords);
}

function fileFieldValues({ fields }: JsonObject, { values }: JsonObject): string[] {
  if (!Array.isArray(fields) || !isPlainObject(values)) return [];
  return fields
    .filter(isPlainObject)
    .flatMap(({ name, kind }) =>
      typeof name === 'string' && (kind === 'file' || kind === 'upload') ? answerWords(ownValue(values, name)) : [],
    );
}

function recordingMime(mime: unknown): string | undefined {
  return typeof mime === 'string' && /^(?:audio|video)\/.{1,100}$/.test(mime) ? mime : undefined;
}

function localPath({ files, log }: Services, fileId: string): string | undefined {
  try {
    return files.path(fileId);
  } catch (error) {
    log.debug('answer file path unavailable', { fileId, error: errorText(error) });
    return undefined;
  }
}
