import { OstrelError } from '../../../common/errors.ts';
import type { ExternalScope } from '../../../common/rpc.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { connectorPrefix } from '../../org/external/connector-prefix.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';

/** What keeps one outside agent from flooding a chat or the disk. */
export const externalLimits = {
  linesPerMinute: 10,
  bodyLength: 8000,
  attachments: 5,
  uploadBytes: 2 * mebibyte,
  uploadsPerMinute: 10,
  uploadBytesPerHour: 20 * mebibyte,
  /** How long an upload waits for a line that holds it. */
  uploadKeptMs: 30 * minuteMs,
};

const linesLookedAt = 300;

type Upload = { at: number; bytes: number; fileId: string; name: string };

/** By token id, oldest first. */
const recentUploads = new WeakMap<Database, Map<string, Upload[]>>();

/** The senders behind a connector count with it. Read from the stored lines, so a restart changes nothing. */
export function checkLineRate({ chats, clock }: Services, { conversationId, memberId }: ExternalScope): void {
  const now = clock.now();
  const prefix = connectorPrefix(memberId);
  const times = chats
    .messages(conversationId, { limit: linesLookedAt })
    .flatMap(({ authorId, createdAt }) => (authorId.startsWith(prefix) && createdAt > now - minuteMs ? createdAt : []));
  if (times.length < externalLimits.linesPerMinute) return;
  refuseRate('At most 10 messages a minute.', Math.min(...times) + minuteMs - now);
}

/** What the token's newest upload of that content was called, for as long as one waits for its line. */
export function uploadedName({ db }: Services, tokenId: string, fileId: string): string | undefined {
  return recentUploads
    .get(db)
    ?.get(tokenId)
    ?.findLast((upload) => upload.fileId === fileId)?.name;
}

/** Refuses an upload that is over a limit, and counts any other. */
export function countUpload({ db, clock }: Services, tokenId: string, file: Omit<Upload, 'at'>): void {
  const now = clock.now();
  const byToken = recentUploads.get(db) ?? new Map<string, Upload[]>();
  const ofHour = byToken.get(tokenId)?.filter(({ at }) => at > now - hourMs) ?? [];

  const ofMinute = ofHour.map(({ at }) => at).filter((at) => at > now - minuteMs);
  if (ofMinute.length >= externalLimits.uploadsPerMinute) {
    refuseRate('At most 10 uploads a minute.', Math.min(...ofMinute) + minuteMs - now);
  }
  const excess = ofHour.reduce((sum, upload) => sum + upload.bytes, file.bytes) - externalLimits.uploadBytesPerHour;
  if (excess > 0) refuseRate('At most 20 MB of uploads an hour.', (timeCovering(ofHour, excess) ?? now) + hourMs - now);

  recentUploads.set(db, byToken.set(tokenId, [...ofHour, { ...file, at: now }]));
}

/** The time of the upload with whose lapse so many bytes are free again. */
function timeCovering(uploads: Upload[], excess: number): number | undefined {
  let freed = 0;
  for (const { at, bytes } of uploads) {
    freed += bytes;
    if (freed >= excess) return at;
  }
  return undefined;
}

function refuseRate(message: string, waitMs: number): never {
  throw new OstrelError('rate_limited', message, { retryAfterMs: Math.max(secondMs, Math.ceil(waitMs)) });
}
