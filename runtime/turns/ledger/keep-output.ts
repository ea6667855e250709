import { asText } from '../../../common/json.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { RunItemStore } from '../../storage/runs/run-item-store.ts';

/** Stores the whole of a masked output that the journal has cut, so that `context.restore` can give it back. */
export async function keepOutput(services: Services, runItemId: string, output: string): Promise<void> {
  await guardedAsync(services.log, 'long output not kept', async () => {
    const item = new RunItemStore(services.db).get(runItemId);
    if (!item || !services.ledger.holds(item.runId)) return;
    const name = `${(item.name || 'tool').replace(/[^\w.-]/g, '_')}-output.txt`;
    const file = await services.files.put(Buffer.from(output), name, 'text/plain');
    if (file) services.runs.updateItem(runItemId, { data: { outputBlob: file.id } });
  });
}

/** Lets the stored whole of an output go, once nothing can restore it. Every agent could read it among the files. */
export function releaseOutput({ db, runs, files }: Services, runItemId: string): void {
  const fileId = asText(new RunItemStore(db).get(runItemId)?.data.outputBlob);
  if (!fileId) return;
  db.tx(() => {
    runs.updateItem(runItemId, { data: { outputBlob: undefined } });
    files.reclaim([fileId]);
  });
}
