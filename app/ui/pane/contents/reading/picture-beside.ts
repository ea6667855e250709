import { attempt } from '../../../../../common/attempt.ts';
import { fileKind } from '../../../../../common/paths/file-kind.ts';
import { pathBaseName } from '../../../../../common/paths/pc-path.ts';
import { mebibyte } from '../../../../../common/sizes.ts';
import { base64Of } from '../../../data/files/base64.ts';
import { readFileBlob } from '../../../data/files/read-file.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import type { PathPlace } from '../path-place.ts';

const maxBytes = 20 * mebibyte;

/**
 * A picture that lies beside a page, as a "data:" address. A page can name whatever it likes, so it gets only what every
 * agent may read anyway.
 */
export async function readPictureBeside(page: PathPlace, address: string): Promise<string | undefined> {
  const written = attempt(() => decodeURIComponent(address)) ?? address;
  if (/^[\\/]|^[a-z][a-z\d+.-]*:/i.test(written) || fileKind('', written) !== 'image') return undefined;
  const path = page.path.slice(0, page.path.length - pathBaseName(page.path).length) + written;
  const { id } = await rpc.call('files.uploadPath', { ...page, path, unasked: true });
  const picture = await readFileBlob(id, maxBytes);
  return picture.type.startsWith('image/') ? `data:${picture.type};base64,${await base64Of(picture)}` : undefined;
}
