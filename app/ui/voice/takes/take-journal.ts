// What is being recorded also lies in the browser's storage, so that a page which dies takes at most a few seconds of
// it along. Storage failures are ignored: then the take lives in memory alone.

import { newId } from '../../../../common/ids.ts';
import { asObject } from '../../../../common/json.ts';
import type { TextSelection } from '../../data/dictation/text-change.ts';
import { idbKv, kvEntries, kvRemoveAll, kvSetAll } from '../../foundation/storage/idb-kv.ts';
import { localKeys, readLocal, writeLocal } from '../../foundation/storage/local-store.ts';
import type { Transcript } from './transcript.ts';

/** Where the words go. */
export interface WordsPlace {
  /** A chat, or whatever else has a draft. */
  draft: string;
  /** The draft's text at the start, and where its caret stood. */
  text: string;
  caret?: TextSelection;
}

interface JournalHead extends WordsPlace {
  id: string;
  /** When the recording began. */
  at: number;
}

export interface JournalPiece {
  /** From 1 on. */
  number: number;
  name: string;
  ms: number;
  voiceless: boolean;
  /** Until it has been heard. */
  blob?: Blob;
  heard?: Transcript;
}

export interface LeftTake {
  journal: TakeJournal;
  pieces: JournalPiece[];
  /** 16-bit PCM that had not become a piece yet. */
  rest?: Uint8Array;
  /** Its page died before all of it was gone. */
  cancelled?: boolean;
}

const prefix = 'dictation-take:';
/** Marks a take that the store is about to forget: a page that dies meanwhile must not bring its words back. */
const goneKey = (id: string) => `ot.take-gone.${id}` as const;
/** The mark of one whose recordings go too. */
const cancelled = 'cancelled';
/** Those of this page, which the store may have refused. */
const open = new Set<string>();

/** Its words and recordings are not yet where the person sees them. */
export async function isOpenTake(id: string): Promise<boolean> {
  const gone = readLocal(goneKey(id));
  if (gone) return gone === cancelled;
  // Of a store that gives no answer, nobody knows: it stays open until one comes.
  return open.has(id) || (await idbKv?.get(prefix + id).catch(() => null)) !== undefined;
}

export class TakeJournal {
  #release?: () => void;
  #written: Promise<unknown> = Promise.resolve();
  /** Pieces that are on their way into the store. */
  readonly #underWay = new Map<number, JournalPiece>();

  constructor(readonly head: JournalHead) {}

  /** As long as this page lives, no other takes the recording for left behind. False when another has it. */
  claim(): Promise<boolean> {
    const { locks } = navigator;
    if (!locks) return Promise.resolve(true);
    return new Promise((resolve) => {
      locks
        .request(`ot.${this.#key()}`, { ifAvailable: true }, (lock) => {
          resolve(lock !== null);
          return lock ? new Promise<void>((release) => (this.#release = release)) : undefined;
        })
        .catch(() => resolve(false));
    });
  }

  /** Lets the next visit, or this page, take it up. */
  async leave(): Promise<void> {
    await this.#written;
    this.#release?.();
  }

  /** True once it is written. `piece` is new or has been heard, and `rest` what was recorded after the last piece. */
  async write(rest: readonly Uint8Array[], piece?: JournalPiece): Promise<boolean> {
    if (piece) this.#underWay.set(piece.number, piece);
    // Should the page die, this write may arrive though an earlier one with a recording does not.
    const pieces = [...this.#underWay.values()];
    const records = pieces.map((record) => [this.#key(record), record] as const);
    const written = await this.#run(() => kvSetAll([[this.#key(), { ...this.head, rest: joined(rest) }], ...records]));
    for (const record of pieces) if (this.#underWay.get(record.number) === record) this.#underWay.delete(record.number);
    return written;
  }

  async blob(number: number): Promise<Blob | undefined> {
    const piece = await idbKv?.get(this.#key({ number }));
    return isPiece(piece) ? piece.blob : undefined;
  }

  /** From now on nothing of it comes back, though its recordings may still be on their way into the store. */
  cancel(): void {
    writeLocal(goneKey(this.head.id), cancelled);
  }

  async forget(): Promise<void> {
    const { id } = this.head;
    open.delete(id);
    writeLocal(goneKey(id), 'true');
    if (!idbKv || (await this.#run(() => kvRemoveAll(this.#key())))) writeLocal(goneKey(id), undefined);
    await this.leave();
  }

  /** The store keeps the order. A page that is closing has no time to wait for an earlier write here. */
  #run(work: () => Promise<unknown>): Promise<boolean> {
    const written = (idbKv ? work() : Promise.reject()).then(
      () => true,
      () => false,
    );
    this.#written = Promise.all([this.#written, written]);
    return written;
  }

  #key(piece?: Pick<JournalPiece, 'number'>): string {
    return `${prefix}${this.head.id}${piece ? `/${String(piece.number).padStart(4, '0')}` : ''}`;
  }
}

export function beginJournal(place: WordsPlace, at: number): TakeJournal {
  const journal = new TakeJournal({ ...place, id: newId('take'), at });
  open.add(journal.head.id);
  void journal.claim();
  return journal;
}

/** The takes whose pages are gone. Each is this page's from now on. */
export async function leftTakes(): Promise<LeftTake[]> {
  const left: LeftTake[] = [];
  const entries = await kvEntries(prefix).catch(() => undefined);
  if (!entries) return left;
  if (entries.length === 0) for (const mark of localKeys(goneKey(''))) writeLocal(mark, undefined);
  for (const [key, record] of entries) {
    if (key.includes('/')) continue;
    if (!isHead(record)) continue;
    const { rest, ...facts } = record;
    const journal = new TakeJournal(facts);
    // Its page may have written on until now.
    if (!(await journal.claim())) continue;
    const gone = readLocal(goneKey(facts.id));
    if (gone === cancelled) left.push({ journal, pieces: [], cancelled: true });
    else if (gone) await journal.forget();
    else left.push(await readTake(journal, key));
  }
  return left;
}

async function readTake(journal: TakeJournal, key: string): Promise<LeftTake> {
  const [head, ...records] = await kvEntries(key);
  const { rest } = asObject(head?.[1]);
  const pieces = records.map(([, piece]) => piece).filter(isPiece);
  return { journal, pieces, rest: rest instanceof Uint8Array && rest.length > 0 ? rest : undefined };
}

function isHead(value: unknown): value is JournalHead & { rest?: unknown } {
  const { id, at, draft, text } = asObject(value);
  return [id, draft, text].every((field) => typeof field === 'string') && typeof at === 'number';
}

function isPiece(value: unknown): value is JournalPiece {
  const { number, name, ms } = asObject(value);
  return typeof number === 'number' && typeof name === 'string' && typeof ms === 'number';
}

function joined(runs: readonly Uint8Array[]): Uint8Array {
  const all = new Uint8Array(runs.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const run of runs) {
    all.set(run, at);
    at += run.length;
  }
  return all;
}
