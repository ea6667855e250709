import type { Clock } from '../../../common/time/clock.ts';
import type { Database } from '../../storage/database.ts';
import type { Piece } from './meaning-doc.ts';
import { isKeyUnder } from './meaning-doc.ts';

interface StoredVector {
  id: number;
  version: number;
  /** The embedder that made the vector; empty while the text waits for one. */
  model: string;
  vector?: Int8Array;
}

/** The stored texts and their vectors. All but the texts is mirrored in memory from the first use on. */
export class VectorStore {
  /** Grows whenever a text comes or goes. */
  revision = 0;
  #loaded?: Map<string, StoredVector>;

  constructor(
    private readonly db: Database,
    private readonly clock: Clock,
  ) {}

  get(key: string): StoredVector | undefined {
    return this.#mirror.get(key);
  }

  keys(): string[] {
    return [...this.#mirror.keys()];
  }

  keysUnder(prefix: string): string[] {
    return this.keys().filter((key) => isKeyUnder(key, prefix));
  }

  /** The memory that the vectors take now. */
  bytes(): number {
    return [...(this.#loaded?.values() ?? [])].reduce((sum, { vector }) => sum + (vector?.length ?? 0), 0);
  }

  /** Stores the texts without vectors, in the place of what their keys held. */
  put(pieces: readonly Piece[]): void {
    if (pieces.length === 0) return;
    const { db, clock } = this;
    db.tx(() => {
      for (const { key, path, version, text, lines } of pieces) {
        db.run('DELETE FROM vector_files WHERE key = ?', [key]);
        const { lastInsertRowid } = db.run(
          `INSERT INTO vector_files (key, path, mtime, size, model, chunks, done, embedded_at)
           VALUES (?, ?, ?, ?, '', 1, 0, ?)`,
          [key, path, version, text.length, clock.now()],
        );
        const id = Number(lastInsertRowid);
        db.run(
          `INSERT INTO vector_chunks (file_id, chunk, line_from, line_to, vector, snippet) VALUES (?, 0, ?, ?, x'', ?)`,
          [id, lines?.[0] ?? null, lines?.[1] ?? null, text],
        );
        db.afterCommit(() => this.#loaded?.set(key, { id, version, model: '' }));
      }
      db.afterCommit(() => this.revision++);
    });
  }

  text(key: string): Piece | undefined {
    const row = this.db.get<Omit<Piece, 'lines'> & { first: number | null; last: number | null }>(
      `SELECT key, path, mtime AS version, snippet AS text, line_from AS first, line_to AS last
       FROM vector_files f JOIN vector_chunks c ON c.file_id = f.id AND c.chunk = 0 WHERE key = ?`,
      [key],
    );
    if (!row) return undefined;
    const { first, last, ...piece } = row;
    return first === null || last === null ? piece : { ...piece, lines: [first, last] };
  }

  /** False when the text has changed or gone since it was read. */
  setVector(key: string, version: number, model: string, vector: Int8Array): boolean {
    const { db, clock } = this;
    const held = this.get(key);
    if (held?.version !== version) return false;
    db.tx(() => {
      const bytes = Buffer.from(vector.buffer, vector.byteOffset, vector.length);
      db.run('UPDATE vector_chunks SET vector = ? WHERE file_id = ? AND chunk = 0', [bytes, held.id]);
      db.run('UPDATE vector_files SET model = ?, done = 1, embedded_at = ? WHERE id = ?', [
        model,
        clock.now(),
        held.id,
      ]);
      db.afterCommit(() => this.#mirror.set(key, { id: held.id, version, model, vector }));
    });
    return true;
  }

  /** Makes several writes one commit. */
  together(writes: () => void): void {
    this.db.tx(writes);
  }

  removeUnder(prefix: string): void {
    this.remove(this.keysUnder(prefix));
  }

  remove(keys: readonly string[]): void {
    if (keys.length === 0) return;
    this.db.tx(() => {
      for (const key of keys) this.db.run('DELETE FROM vector_files WHERE key = ?', [key]);
      this.db.afterCommit(() => {
        for (const key of keys) this.#loaded?.delete(key);
        this.revision++;
      });
    });
  }

  get #mirror(): Map<string, StoredVector> {
    this.#loaded ??= new Map(
      this.db
        .all<Omit<StoredVector, 'vector'> & { key: string; bytes: Buffer | null }>(
          `SELECT f.id, key, mtime AS version, model, vector AS bytes
           FROM vector_files f LEFT JOIN vector_chunks c ON c.file_id = f.id AND c.chunk = 0`,
        )
        .map(({ key, id, version, model, bytes }) => [
          key,
          { id, version, model, vector: bytes?.length ? new Int8Array(bytes) : undefined },
        ]),
    );
    return this.#loaded;
  }
}
