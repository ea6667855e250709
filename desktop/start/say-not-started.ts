import { errorText } from '../../common/errors.ts';
import type { Shell } from '../platform/shell.ts';

/** Whoever clicked the app's icon sees no terminal. */
export async function sayNotStarted(shell: Shell, error: unknown): Promise<void> {
  const message = errorText(error) || 'Unknown error.';
  process.stderr.write(`Could not start: ${message}\n`);
  await tell(shell, 'Could not start', message);
  await shell.close();
}

export async function tell({ services }: Shell, message: string, detail: string): Promise<void> {
  await services.dialogs.ask({ title: 'Tamsel', message, detail, buttons: ['OK'], cancel: 0 }).catch(() => {});
}
