import type { Database } from '../../storage/database.ts';

const triggers = [
  ['INSERT', 'NEW.id, NEW.parent_id'],
  ['UPDATE', 'OLD.id, OLD.parent_id, NEW.id, NEW.parent_id'],
  ['DELETE', 'OLD.id, OLD.parent_id'],
];

/**
 * Notes which tasks were written, for a copy in memory that must not read them all to find out. Triggers of this
 * connection tell it, so no writer can forget to; they are not stored in the file.
 */
export class ChangedWork {
  #ids?: Set<string>;

  constructor(private readonly db: Database) {}

  /** The tasks written since the last look, with their quests. Nothing when that is not known: any may have been. */
  take(): string[] | undefined {
    const ids = this.#ids && [...this.#ids];
    // An open transaction may still be undone, so what is read inside it has to be read again.
    if (this.db.raw.inTransaction) return ids;
    if (this.#ids) this.#ids.clear();
    else this.#ids = this.#watch();
    return ids;
  }

  #watch(): Set<string> {
    const ids = new Set<string>();
    this.db.raw.function('note_changed_work', { varargs: true }, (...written: unknown[]) => {
      for (const id of written) if (typeof id === 'string') ids.add(id);
      return null;
    });
    for (const [event, columns] of triggers) {
      this.db.exec(
        `CREATE TEMP TRIGGER changed_work_${event} AFTER ${event} ON tasks BEGIN SELECT note_changed_work(${columns}); END`,
      );
    }
    return ids;
  }
}
