import { throwBadRequest } from '../../../common/errors.ts';
import { uploadLimits } from '../../../common/methods/files.ts';
import { storeUpload } from '../../media/store/store-upload.ts';
import { readBase64 } from '../base64.ts';
import { requireColleague } from '../callers/colleague-caller.ts';
import { colleagueUpload } from '../chats/colleagues/colleague-upload.ts';
import type { Handler } from '../registrar.ts';

export const uploadFile: Handler<'files.upload'> = ({ name, mime, dataBase64 }, { services }) => {
  const bytes = readBase64(dataBase64, 'dataBase64');
  if (bytes.length > uploadLimits.singleBytes) {
    throwBadRequest('Files sent this way can be at most 25 MB. Use a chunked upload.');
  }
  return storeUpload(services, () => services.files.put(bytes, name, mime));
};

export const uploadChunk: Handler<'files.uploadChunk'> = (params, context) => {
  const { services, scope } = context;
  const { uploadId, index, dataBase64, final = false, name } = params;
  const chunk = { uploadId, index, bytes: readBase64(dataBase64, 'dataBase64'), final, name };
  if (scope.kind === 'person') {
    const conversationId = params.conversationId ?? '';
    return colleagueUpload(services, requireColleague(context), scope.deviceId, { ...chunk, conversationId });
  }
  const owner = scope.kind === 'device' ? `device:${scope.deviceId}` : scope.kind;
  return services.uploads.own.chunk({ ...chunk, mime: params.mime, owner });
};
