import { isConnectorId } from '../../../common/records/connected-app.ts';
import { slugOf } from '../../../common/text/slug.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { sha256Hex } from '../../../machine/encodings.ts';

const maxLength = 24;
const maxNumber = 999;
/** The app's own tools live under these names. */
const reserved = ['ostrel', 'apps', 'app'];

/** A short id from a connector's name. It is added to `taken`, and a repeated one is numbered. */
export function connectorId(name: string, taken: Set<string>): string {
  const slug = idSlug(name);
  for (let number = 1; number <= maxNumber; number++) {
    const ending = number === 1 ? '' : `-${number}`;
    const id = cutSlug(slug, maxLength - ending.length) + ending;
    if (reserved.includes(id) || taken.has(id) || !isConnectorId(id)) continue;
    taken.add(id);
    return id;
  }
  return `app-${sha256Hex(name).slice(0, 8)}`;
}

function idSlug(name: string): string {
  const words = slugOf(name);
  if (!words) return 'app';
  return cutSlug(/^[a-z]/.test(words) ? words : `app-${words}`, maxLength);
}

function cutSlug(slug: string, length: number): string {
  return withoutEnd(slug.slice(0, length), /-/);
}
