import { randomBytes } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { OstrelError, systemErrorCode } from '../../../../common/errors.ts';
import { freeName } from '../../../../common/text/free-name.ts';
import { slugOf } from '../../../../common/text/slug.ts';
import { moveIntoPlace } from '../../../../machine/files/move-into-place.ts';
import type { Services } from '../../../services.ts';

const maxRootsPerStamp = 99;

/** Making the folder is what claims its name, so two exports at once never share one. */
export async function makeExportRoot({ paths, clock }: Services): Promise<string> {
  const exports = join(paths.data, 'exports');
  await mkdir(exports, { recursive: true, mode: 0o700 });
  const stamp = new Date(clock.now()).toISOString().slice(0, 19).replace(/[T:]/g, '-');
  for (let n = 1; n <= maxRootsPerStamp; n++) {
    const root = join(exports, `chats-${stamp}${n === 1 ? '' : `-${n}`}`);
    try {
      await mkdir(root, { mode: 0o700 });
      return root;
    } catch (error) {
      if (systemErrorCode(error) !== 'EEXIST') throw error;
    }
  }
  throw new OstrelError('conflict', 'Too many exports in this minute. Try again shortly.');
}

/** The ids "1.1.23" and "1.12.3" have one tail, so a name can be `taken` by another chat of the same title. */
export function chatFolderName(chatId: string, title: string, taken: ReadonlySet<string>): string {
  const slug = slugOf(title, 40);
  const tail = chatId
    .replace(/[^a-z0-9]/gi, '')
    .slice(-8)
    .toLowerCase();
  const name = `${slug || 'chat'}-${tail || 'chat'}`;
  return freeName(name, (free) => taken.has(free));
}

/** Nobody finds half a file. When `write` answers false, there is nothing to keep and the target goes. */
export async function writeThroughTemp(target: string, write: (temp: string) => Promise<unknown>): Promise<void> {
  const temp = `${target}.${randomBytes(4).toString('hex')}.tmp`;
  try {
    if ((await write(temp)) === false) await rm(target, { force: true });
    else moveIntoPlace(temp, target);
  } finally {
    await rm(temp, { force: true });
  }
}
