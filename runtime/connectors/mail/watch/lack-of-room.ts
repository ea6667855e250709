import { mebibyte } from '../../../../common/sizes.ts';
import type { ImapConnection } from '../imap/imap-connection.ts';
import { listOf } from '../imap/response-values.ts';
import type { MailTarget } from '../mail-target.ts';

/** A mailbox with less than this share of its room, and with less than so many bytes, is as good as full. */
const leastShare = 0.05;
const leastBytes = 100 * mebibyte;

/** Asks the server, if it tells, whether the mailbox has room for more letters, and keeps the answer for the person. */
export async function checkRoom(client: ImapConnection, { full }: MailTarget): Promise<void> {
  if (!full || !client.has('QUOTA')) return;
  const wasFull = full.get() !== undefined;
  const { untagged } = await client.command(['GETQUOTAROOT INBOX']);
  const limits = untagged.filter(({ type }) => type === 'QUOTA').flatMap(({ values }) => limitsIn(listOf(values[1])));
  const used = limits.flatMap(({ bytes, used, limit }) => {
    const least = Math.min(limit * leastShare, leastBytes / bytes);
    // Else each letter that comes or goes could end it and begin it anew.
    const isFull = limit - used < (wasFull ? 2 * least : least);
    return isFull ? Math.floor((100 * used) / limit) : [];
  });
  const most = Math.max(...used);
  full.set(used.length === 0 ? undefined : most < 100 ? `The mailbox is ${most} % full.` : 'The mailbox is full.');
}

/** The server counts kilobytes, and letters. */
function limitsIn(list: readonly unknown[]) {
  return ['STORAGE', 'MESSAGE'].flatMap((name) => {
    const at = list.findIndex((value) => String(value).toUpperCase() === name);
    const [used, limit] = [Number(list[at + 1]), Number(list[at + 2])];
    return at >= 0 && limit > 0 && used >= 0 ? { bytes: name === 'STORAGE' ? 1024 : 1, used, limit } : [];
  });
}
