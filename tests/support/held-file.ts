import { onTestFinished } from 'vitest';
import { noteHeldFiles } from '../../machine/files/held-files.ts';

/** Until the test ends, the file passes for one that this process has a lock on. */
export function holdForTest(path: string): void {
  const connection = { open: true };
  noteHeldFiles(connection, [path]);
  onTestFinished(() => void (connection.open = false));
}
