import { throwNotFound } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { imageSize } from '../../../machine/files/image-size.ts';
import { canPassImage } from '../../media/vision/image-info.ts';
import { keepVisionCopy, visionCopyOf } from '../../media/vision/vision-cache.ts';
import { colleagueUploaded } from '../../visibility/colleague-uploads.ts';
import { readBase64 } from '../base64.ts';
import { colleagueCallerOf } from '../callers/colleague-caller.ts';
import type { Handler } from '../registrar.ts';

const mime = 'image/jpeg';

/** What agents see in the picture's place, so the first copy stays, and a colleague gives one of their own picture alone. */
export const keepSmallCopy: Handler<'files.smallCopy'> = async ({ id, dataBase64 }, context) => {
  const { services } = context;
  const data = readBase64(dataBase64, 'dataBase64');
  const size = imageSize(data, mime);
  if (!size || !canPassImage({ mime, bytes: data.length, animated: false, ...size }))
    rejectParam('dataBase64', 'a JPEG picture that models take');
  const colleague = colleagueCallerOf(context);
  const mayGive = !colleague || colleagueUploaded(services.db, colleague.id, id);
  const file = (mayGive && services.files.get(id)) || throwNotFound('File', { id });
  if (file.mime.startsWith('image/') && !visionCopyOf(services, file.id))
    await keepVisionCopy(services, file.id, { data, mime, ...size });
  return { ok: true };
};
