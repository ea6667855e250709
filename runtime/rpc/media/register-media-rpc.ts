import { mediaMethods } from '../../../common/methods/media.ts';
import { registrar } from '../registrar.ts';
import { deleteMediaFile, describeMedia, getMediaUses, getThumbnail, keepMedia, listLibrary } from './media.ts';

export const registerMediaRpc = registrar(mediaMethods, {
  'media.list': { agent: 'open', run: listLibrary },
  'media.describe': { agent: 'open', run: describeMedia },
  'media.keep': { agent: 'open', run: keepMedia },
  'media.thumb': { agent: 'open', run: getThumbnail },
  'media.uses': { agent: 'open', secure: true, run: getMediaUses },
  'media.delete': { agent: 'open', secure: true, run: deleteMediaFile },
});
