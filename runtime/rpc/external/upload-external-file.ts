import { OstrelError } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectUnknownParams } from '../../../common/fields/params.ts';
import { base64Field } from '../../../common/methods/files.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { cleanFileName } from '../../media/store/clean-file-name.ts';
import { readBase64 } from '../base64.ts';
import { requireExternal, requireLiveCaller } from '../callers/who-calls.ts';
import type { Handler } from '../registrar.ts';
import { countUpload, externalLimits } from './external-limits.ts';

const { uploadBytes, uploadKeptMs } = externalLimits;

/** An outside agent's `files.upload`. */
export const uploadExternalFile: Handler<'files.upload'> = async (params, context) => {
  const { files, clock } = context.services;
  const { tokenId } = requireExternal(context);
  requireLiveCaller(context);
  const sent = sentOf(params);
  rejectUnknownParams(sent, ['name', 'dataBase64', 'mime']);
  const { name, mime } = params;
  const bytes = readBase64(base64Field(uploadBytes).read(sent, 'dataBase64'), 'dataBase64');
  if (bytes.length > uploadBytes) {
    throw new OstrelError('bad_request', 'External agents can upload files of at most 2 MB.');
  }
  const fileId = sha256Hex(bytes);
  countUpload(context.services, tokenId, { fileId, name: cleanFileName(name), bytes: bytes.length });

  const isNew = !files.get(fileId);
  const file = await files.put(bytes, name, mime);
  if (isNew) files.reclaim([file.id], clock.now() + uploadKeptMs);
  return file;
};
