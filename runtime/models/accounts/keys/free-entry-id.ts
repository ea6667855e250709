import { isConnectionId } from '../../../../common/models/check-providers-entry.ts';
import { catalogueEntryOf, entryForConnectionId, urlAuthority } from '../../../../common/models/provider-catalog.ts';
import { freeName } from '../../../../common/text/free-name.ts';
import { slugOf } from '../../../../common/text/slug.ts';

/** So many connections to one service a PC may give ids to. */
const idsOfPc = 100;

/**
 * The id of a new entry of `providers`: that of the known service, else made from the label or the host. PCs that are apart
 * (`pc` is the number of this one) give no id twice, or the key of one of them would be lost.
 */
export function freeEntryId(
  { provider, baseUrl, label }: { provider: string; baseUrl?: string; label: string },
  isTaken: (id: string) => boolean,
  pc = 1,
): string {
  const free = (id: string) => freeIdLike(id, isTaken, pc);
  const known = catalogueEntryOf({ provider, baseUrl });
  const host = urlAuthority(baseUrl ?? '');
  // A local or media provider has no protocol of its own: at another address only the id says what it is.
  if (known && (known.kind !== 'api' || !host || host === urlAuthority(known.base))) return free(known.id);
  // The id of another provider would turn the connection into one of that provider.
  const fits = (id: string) => isConnectionId(id) && (entryForConnectionId(id)?.provider ?? provider) === provider;
  return free([label, host ?? ''].map(asId).find(fits) ?? 'connection');
}

export function freeIdLike(id: string, isTaken: (id: string) => boolean, pc: number): string {
  if (pc === 1) return freeName(id, isTaken);
  for (let number = pc * idsOfPc; ; number++) if (!isTaken(`${id}-${number}`)) return `${id}-${number}`;
}

function asId(text: string): string {
  return slugOf(
    slugOf(text)
      .replace(/^[^a-z]+/, '')
      .slice(0, 36),
  );
}
