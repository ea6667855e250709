// A colleague whose access was removed is told nothing more by the runtime, so the page remembers whom to ask.
import { effect } from '@preact/signals';
import { isPlainObject } from '../../../common/json.ts';
import { peopleList } from '../data/organisation.ts';
import { session } from '../foundation/link/session.ts';
import { readLocalJson, writeLocal } from '../foundation/storage/local-store.ts';

interface PersonMarker {
  owner?: string;
}

const key = 'ot.person';
const longestName = 80;

/** Nothing unless this browser was a colleague's. */
export function readPersonMarker(): PersonMarker | undefined {
  const stored = readLocalJson(key);
  if (!isPlainObject(stored)) return undefined;
  const owner = typeof stored.owner === 'string' && stored.owner.trim().slice(0, longestName);
  return owner ? { owner } : {};
}

export function watchPersonMarker(): void {
  effect(() => {
    if (!session.value) return;
    const owner = peopleList.value.find((person) => person.owner)?.name.trim() || readPersonMarker()?.owner;
    writeLocal(key, session.value.kind === 'person' ? JSON.stringify({ owner }) : undefined);
  });
}

export function accessRemovedText({ owner }: PersonMarker): { title: string; detail: string } {
  const who = owner && owner !== 'CEO' ? `${owner}, the CEO,` : 'the CEO';
  return {
    title: 'Your access to this organisation was removed.',
    detail: `To work here again, ask ${who} to let a device of yours in again: it enters the Company ID, and they accept it.`,
  };
}
