import { minuteMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import { giveBackSpace } from '../../storage/data-file/space/give-back-space.ts';
import type { Database } from '../../storage/database.ts';
import { emptyWriteAheadLog } from '../../storage/log-thread/empty-write-ahead-log.ts';

const indexes = ['messages_fts', 'tasks_fts', 'media_fts', 'knowledge_fts'];
/** Takes a few milliseconds. */
const pagesAtOnce = 16;
/** By then the files of what was deleted are gone, too. */
const waitMs = 2 * minuteMs;
const due = ['search', 'deleted-words'] as const;

type Needs = Pick<Services, 'db' | 'kv' | 'clock' | 'bus' | 'log'>;

/**
 * SQLite only marks deleted rows in a full-text index, and keeps their words until it merges the index. This has it do so
 * soon after something was deleted or edited, also when the runtime ended before, and gives the disk back what that took.
 */
export function forgetDeletedWords(services: Needs): () => void {
  const { db, kv, bus, log } = services;
  markDeletedWords(db);
  let timer: unknown;
  const forget = async () => {
    timer = undefined;
    await mergeIndexes(db);
    if (!db.isOpen) return;
    emptyWriteAheadLog(services);
    await giveBackSpace(db);
    if (!db.isOpen) return;
    if (timer === undefined) kv.delete(...due);
  };
  const forgetLater = () => {
    timer ??= unrefTimers.set(() => void guardedAsync(log, 'words of deleted texts not forgotten', forget), waitMs);
  };
  if (kv.has(...due)) forgetLater();
  const stops = [
    bus.on('message.removed', forgetLater),
    bus.on('message.updated', ({ editedAt }) => editedAt !== undefined && forgetLater()),
    bus.on('task.removed', forgetLater),
  ];
  return () => {
    for (const stop of stops) stop();
    unrefTimers.clear(timer);
  };
}

/** In the transaction of each deletion itself, so that none is missed, however the runtime ends. */
function markDeletedWords(db: Database): void {
  const [ns, key] = due;
  const changes = {
    message: 'DELETE ON main.messages',
    task: 'DELETE ON main.tasks',
    edit: 'UPDATE OF edited_at ON main.messages WHEN NEW.edited_at IS NOT OLD.edited_at',
  };
  const triggers = Object.entries(changes).map(
    ([name, change]) => `CREATE TEMP TRIGGER IF NOT EXISTS deleted_words_${name} AFTER ${change} BEGIN
      INSERT INTO kv (ns, key, value, updated_at) VALUES ('${ns}', '${key}', 'true', 0) ON CONFLICT DO NOTHING; END;`,
  );
  db.exec(triggers.join('\n'));
}

async function mergeIndexes(db: Database): Promise<void> {
  for (const index of indexes) {
    const merge = `INSERT INTO ${index} (${index}, rank) VALUES ('merge', ?)`;
    // A negative number begins to merge all there is. It is done once a step changes nothing.
    for (let pages = -pagesAtOnce; db.isOpen; pages = pagesAtOnce) {
      const before = changesOf(db);
      db.run(merge, [pages]);
      if (changesOf(db) - before < 2) break;
      await nextRound();
    }
  }
}

function changesOf(db: Database): number {
  return Number(db.get('SELECT total_changes() AS n')?.n);
}
