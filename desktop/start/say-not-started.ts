import { notStartedText } from '../../machine/files/disk-problem.ts';
import type { Shell } from '../platform/shell.ts';
import { dataFile } from './data-folder/data-schema.ts';

/** Whoever clicked the app's icon sees no terminal. */
export async function sayNotStarted(shell: Shell, error: unknown, dataDir: string): Promise<void> {
  // Of a disk that takes nothing the browser, for one, says only that it ended.
  const message = notStartedText(error, dataFile(dataDir));
  process.stderr.write(`Could not start: ${message}\n`);
  await tell(shell, 'Could not start', message);
  await shell.close();
}

export async function tell({ services }: Shell, message: string, detail: string): Promise<void> {
  await services.dialogs.ask({ title: 'Tamsel', message, detail, buttons: ['OK'], cancel: 0 }).catch(() => {});
}
