import { maxAttachments } from '../../../common/chats/line-limits.ts';
import { errorText, throwBadRequest } from '../../../common/errors.ts';
import { isFileId } from '../../../common/ids.ts';
import { base64Length } from '../../../common/methods/files.ts';
import { type Attachment, attachmentOf, withFiles } from '../../../common/records/message.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { nameShownTo } from '../media-query.ts';
import {
  blobIdOfPath,
  notForAll,
  pathInBlock,
  resolveReadablePath,
  resolveWorkspacePath,
  shortened,
} from './deliverable-paths.ts';
import type { FileServices } from './slot-resolver.ts';
import { fileSeenBy } from './slot-resolver.ts';
import { storeHandedOver } from './store-handed-over.ts';

const maxInlineBytes = 50 * mebibyte;
const dataUrlPrefix = /^data:([^;,]*)(?:;base64)?,/i;

/** A file that is not stored yet: its bytes, or where it lies. */
export interface HandedFile {
  name: string;
  mime?: string;
  dataBase64?: string;
  path?: string;
}

export interface Attached {
  attachments: Attachment[];
  errors: string[];
}

export interface RefOptions {
  /** Where relative paths start. */
  folder?: string;
  /** The chat that gets them: a stored file goes there under the name that it has there. */
  chatId?: string;
  /** Set when the gate has let this very step read each path: then files outside the workspace go, too. */
  mayRead?: boolean;
  /** Whether all who get the file may read it: a stored one by its id, any other by its real path. */
  maySee?(file: string): boolean;
}

/** A stored file, or the words for why there is none. */
type Taken = StoredFile | string;

/** `refs` are workspace paths, or ids of stored files that the agent may see. Those that one line doesn't take are errors. */
export function attachmentsFromRefs(
  services: FileServices,
  agentId: string,
  refs: string[],
  options?: RefOptions,
): Promise<Attached> {
  return attachEach(
    refs,
    (ref) => ref.trim(),
    (ref) => takeRef(services, agentId, ref.trim(), options),
  );
}

/** An id, if the text names a stored file by that or by its path in the store. */
export function fileIdOfRef(paths: DataPaths, ref: string): string {
  return blobIdOfPath(paths, ref) ?? ref.trim().toLowerCase();
}

/** The files that an engine delivers. */
export function attachmentsFromUploads(services: FileServices, handed: HandedFile[]): Promise<Attached> {
  return attachEach(
    handed,
    ({ name }) => name,
    (file) => takeHanded(services, file).catch((error) => `${file.name}: ${errorText(error)}`),
  );
}

async function attachEach<Item>(
  items: Item[],
  nameOf: (item: Item) => string,
  take: (item: Item) => Promise<Taken>,
): Promise<Attached> {
  let attachments: Attachment[] = [];
  const errors: string[] = [];
  for (const item of items.slice(0, maxAttachments)) {
    const taken = await take(item);
    if (typeof taken === 'string') errors.push(taken);
    else attachments = withFiles(attachments, [attachmentOf(taken)]);
  }
  const left = items.slice(maxAttachments).map((item) => shortened(nameOf(item)));
  if (left.length > 0) errors.push(`One message takes ${maxAttachments} files: ${left.join(', ')} go with another.`);
  return { attachments, errors };
}

async function takeRef(
  services: FileServices,
  agentId: string,
  ref: string,
  { folder, chatId, mayRead, maySee = () => true }: RefOptions = {},
): Promise<Taken> {
  const id = fileIdOfRef(services.paths, ref);
  if (isFileId(id)) {
    const file = maySee(id) ? fileSeenBy(services, agentId, id) : undefined;
    return file
      ? { ...file, name: nameShownTo(services.db, id, agentId, chatId) ?? file.name }
      : `File ${id.slice(0, 12)}… is not available to me.`;
  }
  const path = pathInBlock(ref);
  const quoted = `"${shortened(path ?? ref)}"`;
  if (!path) return `${quoted} is neither a workspace path nor a file id.`;
  const found = await (mayRead ? resolveReadablePath : resolveWorkspacePath)(services.paths, path, folder);
  if ('refusal' in found) return `${quoted} ${found.refusal.text}.`;
  if (!maySee(found.real)) return `${quoted} ${notForAll.text}. ${notForAll.hint}`;
  return storeHandedOver(services, found.real, maySee).catch(
    (error) => `${quoted} could not be stored: ${shortened(errorText(error))}`,
  );
}

async function takeHanded(
  { files, paths }: FileServices,
  { name, mime, dataBase64, path }: HandedFile,
): Promise<Taken> {
  if (dataBase64 === undefined) {
    const found = await resolveWorkspacePath(paths, path ?? '');
    return 'refusal' in found ? `${name} ${found.refusal.text}` : files.putPath(found.real, mime);
  }
  const [prefix = '', statedType] = dataUrlPrefix.exec(dataBase64) ?? [];
  const text = dataBase64.slice(prefix.length);
  if (text.length > base64Length(maxInlineBytes) + 4) throwBadRequest('The file is larger than 50 MB.');
  return files.put(Buffer.from(text, 'base64'), name, mime ?? statedType);
}
