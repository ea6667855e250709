import { useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import type { SecretRow } from './row-rules.ts';
import { secretRow, tidyRows } from './row-rules.ts';

/** The rows of a band. Their values live here alone, and only until they are stored. */
export function useSecretRows() {
  const [rows, setRows] = useState(() => [secretRow()]);

  /** One after the other: a stored row leaves, a failed one stays. */
  async function storeEach(ready: SecretRow[], store: (row: SecretRow) => Promise<unknown>) {
    let stored = 0;
    let failure: string | undefined;
    for (const row of ready) {
      try {
        await store(row);
        stored++;
        setRows((now) => tidyRows(now.filter(({ id }) => id !== row.id)));
      } catch (error) {
        failure ??= errorText(error);
      }
    }
    return { stored, failure };
  }

  return { rows, setRows, storeEach };
}
