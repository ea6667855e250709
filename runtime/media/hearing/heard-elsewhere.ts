import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { tryWays } from '../../../common/try-ways.ts';
import type { Services } from '../../services.ts';
import { holdersOf } from '../../sync/files/pieces/own-holders.ts';
import { readPieces } from '../../sync/files/pieces/read-pieces.ts';
import { maxTextChars } from '../documents/extract-text.ts';

const waitMs = 5 * secondMs;
const most = 4 * maxTextChars;

/** The transcript that another of the person's PCs has already: no recording is paid for on each of them. */
export async function heardElsewhere(services: Services, fileId: string): Promise<string | undefined> {
  let heard: string | undefined;
  const ways = holdersOf(services, { op: 'words', id: fileId }, { most }).map((holder) => ({
    name: holder.name,
    run: async () => {
      const pieces: Buffer[] = [];
      for await (const bytes of readPieces(holder)) pieces.push(bytes);
      heard = Buffer.concat(pieces).toString('utf8');
    },
  }));
  if (ways.length > 0)
    await waitAtMost(
      waitMs,
      tryWays(ways).catch(() => undefined),
    );
  return heard || undefined;
}
