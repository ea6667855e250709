import { existsSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { guarded, type Log } from '../../../machine/log/log.ts';
import { dataEntries } from '../data-entries.ts';
import type { EventBus } from '../event-bus.ts';
import { OpenFile } from '../text-files/open-file.ts';
import type { DataFolderWatcher } from '../watcher/data-folder-watcher.ts';

const limits = { maxBytes: 512 * 1024 };
const readers = new Map<string, OpenFile<string>>();

/** The person's own style sheet; empty when there is none. While the file is unusable its last good text stays. */
export function readTheme(dataDir: string, log?: Log): string {
  const label = dataEntries.theme;
  const reader =
    readers.get(dataDir) ??
    new OpenFile({ file: join(dataDir, label), label, limits, empty: '', parse: (value) => ({ value }), log });
  readers.set(dataDir, reader);
  return reader.read().value;
}

export function watchTheme(dataDir: string, root: DataFolderWatcher, bus: EventBus, log: Log): void {
  const file = join(dataDir, dataEntries.theme);
  const formerFile = join(dataDir, 'custom', dataEntries.theme);
  if (existsSync(formerFile) && !existsSync(file)) {
    guarded(log, 'old theme.css not moved', () => renameSync(formerFile, file));
  }
  root.register(dataEntries.theme, () => bus.emit('theme.updated', { css: readTheme(dataDir, log) }));
}
