import { throwBadRequest, throwNotFound } from '../../../common/errors.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { readChunk } from '../../media/store/file-pieces.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { fetchUnknownFile } from '../../sync/fetch-stored-file.ts';
import { colleagueMaySeeFile, fileForColleague } from '../../visibility/colleague-files.ts';
import { colleagueCallerOf } from '../callers/who-calls.ts';
import type { Handler } from '../registrar.ts';

const defaultReadBytes = 5 * mebibyte;

export const getFile: Handler<'files.get'> = ({ id, asked }, context) => fileForCaller(context, id, asked);

export const readWholeFile: Handler<'files.read'> = async ({ id, maxBytes = defaultReadBytes }, context) => {
  const { size, mime } = await fileForCaller(context, id);
  if (size > maxBytes) throwBadRequest('This file is too large to send here.', { size, maxBytes });
  return { dataBase64: (await context.services.files.read(id)).toString('base64'), mime };
};

export const readFilePiece: Handler<'files.piece'> = async ({ id, offset = 0 }, context) => {
  const { mime } = await fileForCaller(context, id);
  const piece = await readChunk(await context.services.files.local(id), offset);
  return { ...(piece ?? throwNotFound('File', { id })), mime };
};

/**
 * A file hidden from a colleague reads exactly like one that does not exist. `asked`: the person opens it, so it is fetched
 * from another PC however long it is.
 */
export async function fileForCaller(context: RpcContext, id: string, asked = false): Promise<StoredFile> {
  const { db, files } = context.services;
  const colleague = colleagueCallerOf(context);
  const isOpened = asked && isOwnWindowOrDevice(context.scope);
  if (!colleague) await fetchUnknownFile(context.services, id, isOpened ? 'person' : undefined);
  const file = !colleague || colleagueMaySeeFile(db, colleague.id, id) ? files.get(id) : undefined;
  if (!file) throwNotFound('File', { id });
  return colleague ? fileForColleague(db, colleague.id, file) : file;
}
