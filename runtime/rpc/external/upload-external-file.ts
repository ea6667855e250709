import { OstrelError } from '../../../common/errors.ts';
import { readOptionalString, readParams, readString, rejectUnknownParams } from '../../../common/fields/params.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { sha256Hex } from '../../storage/devices/encodings.ts';
import { guarded } from '../../storage/log/log.ts';
import { base64Length, readBase64 } from '../base64.ts';
import { requireExternal, requireLiveCaller } from '../callers/require-live-caller.ts';
import { countUpload, externalLimits } from './external-limits.ts';

const { uploadBytes, uploadKeptMs } = externalLimits;

/** An outside agent's `files.upload`. */
export async function uploadExternalFile(raw: unknown, context: RpcContext): Promise<StoredFile> {
  const { files, clock, log } = context.services;
  const { tokenId } = requireExternal(context);
  requireLiveCaller(context);
  const params = readParams(raw);
  rejectUnknownParams(params, ['name', 'dataBase64', 'mime']);
  const name = readString(params, 'name', { max: 200 });
  const text = readString(params, 'dataBase64', { max: base64Length(uploadBytes) + 4, allowEmpty: true });
  const bytes = readBase64(text, 'dataBase64');
  if (bytes.length > uploadBytes) {
    throw new OstrelError('bad_request', 'External agents can upload files of at most 2 MB.');
  }
  countUpload(context.services, tokenId, bytes.length);

  const isNew = !files.get(sha256Hex(bytes));
  const file = await files.put(bytes, name, readOptionalString(params, 'mime', { max: 120 }));
  if (isNew) guarded(log, 'file clean-up not queued', () => files.reclaim([file.id], clock.now() + uploadKeptMs));
  return file;
}
