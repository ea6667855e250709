import { is } from '../fields/is.ts';
import { type Params, rejectParam } from '../fields/params.ts';
import { isFileId } from '../ids.ts';
import type { FileUses } from '../records/file-uses.ts';
import { type MediaEntry, mediaKinds, mediaLimits, type Thumbnail } from '../records/media-entry.ts';
import { reading, repeatable, skip } from './method.ts';

const { fileId } = is;

function readFileIds(params: Params, key: string): string[] {
  const ids = params[key];
  if (!Array.isArray(ids) || ids.length > 100) rejectParam(key, 'a list of at most 100 file ids');
  return ids.every(isFileId) ? [...new Set(ids)] : rejectParam(key, 'a file id');
}

export const mediaMethods = {
  'media.list': reading<MediaEntry[]>().takes('The media library: newest first, or best match first with `text`.', {
    /** Files that another chat showed first are not among its own. */
    conversationId: is.id.maybe(),
    fileIds: is.field({ type: 'array', items: { type: 'string' } }, readFileIds).maybe(),
    kind: is.oneOf(mediaKinds).maybe(),
    text: is.text(200, { allowEmpty: true }).maybe(),
    limit: is.integer(1, mediaLimits.maxListed).maybe(),
    skip,
  }),
  'media.describe': repeatable<MediaEntry>().takes('Replaces the description or the tags of a file in the library.', {
    fileId,
    description: is.words(mediaLimits.descriptionChars, { allowEmpty: true }).maybe(),
    tags: is.texts(mediaLimits.tags, mediaLimits.tagChars).maybe(),
  }),
  'media.keep': repeatable().takes('Keeps a stored file in the library until it is deleted there, whoever uses it.', {
    fileId,
  }),
  'media.thumb': reading<Thumbnail | null>().takes('A picture of at most 160 px of an image or a video, or null.', {
    fileId,
  }),
  'media.uses': reading<FileUses>().takes('What still uses a stored file.', { fileId }),
  'media.delete': repeatable().takes(
    'Deletes a file for good, with the messages that show it. All of them must be listed.',
    {
      fileId,
      messageIds: is.ids(100).maybe(),
    },
  ),
};
