import { asObject, asText, type JsonObject } from '../../../../common/json.ts';
import type { ConnectionEntry } from '../../../../common/models/connection-entry.ts';
import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import { freeIdLike } from '../../../models/accounts/keys/free-entry-id.ts';
import type { Services } from '../../../services.ts';
import type { DatedValues } from '../dated-values.ts';

// Two PCs that meet may each have a connection of the same id, as "openai", with a key of another account. One of them
// keeps the id; the other goes on beside it, under one of its own.

type Needs = Pick<Services, 'settings' | 'secrets' | 'pcs'>;

/** The PC's own connections whose ids those of the other PC take, as they go on. */
export function ownConnectionsBeside(services: Needs, ours: DatedValues, theirs: DatedValues): DatedValues {
  const beside: DatedValues = {};
  for (const [id, { value, at }] of Object.entries(ours)) {
    const other = theirs[id];
    // Both are from before the PCs knew each other: later on, such a difference is an edit.
    const isTaken = other?.value && value && at < 0 && other.at < 0 && other.at > at;
    if (isTaken && isOtherAccount(asObject(value), asObject(other.value)))
      beside[newIdFor(services, id, beside)] = { value: named(services, id, asObject(value)), at };
  }
  return beside;
}

/** The other PC's secret took the id of this PC's, which goes on as `copy`: so do the connections that use it. */
export function keepConnectionsOf(services: Needs, secretId: string, copy: string): void {
  for (const [id, entry] of Object.entries(services.settings.get().providers ?? {}))
    if (entry.key === secretHandle(secretId)) {
      const own = { ...named(services, id, entry), key: secretHandle(copy) };
      services.settings.update({ providers: { [newIdFor(services, id)]: own } });
    }
}

/** Keys of one name have been told apart by then. */
function isOtherAccount(own: ConnectionEntry, other: ConnectionEntry): boolean {
  return own.key !== other.key || (!own.key && own.url !== other.url);
}

function newIdFor({ settings, secrets }: Needs, id: string, also: DatedValues = {}): string {
  const known = { ...settings.get().providers, ...also };
  return freeIdLike(id, (other) => Object.hasOwn(known, other), secrets.store.pc);
}

function named({ pcs }: Needs, id: string, entry: ConnectionEntry | JsonObject): JsonObject {
  return { ...entry, name: `${asText(entry.name) || id} (${pcs.nameOf()})` };
}
