import { countOf } from '../../../../common/text/cut-text.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { runOrNotify, showToast, toastError } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { pcText } from '../../foundation/pc-text.ts';
import type { SecretEntry } from './secret-entries.ts';

const maxExportIds = 200;
const exportNoticeMs = 15_000;

export async function deleteEntry(entry: SecretEntry): Promise<void> {
  const question = { title: `Delete ${entry.name}?`, body: whatGoesWith(entry) };
  if (await confirmDialog({ ...question, confirmLabel: 'Delete', danger: true }))
    await runOrNotify(() => remove(entry), 'Could not delete');
}

/** Only these go, whatever arrives while the question is open. */
export async function deleteEntries(entries: readonly SecretEntry[]): Promise<void> {
  const title = `Delete ${countOf(entries.length, 'entry', 'entries')}?`;
  const body = 'Agents using them lose access; your linked PCs remove them too.';
  if (!(await confirmDialog({ title, body, confirmLabel: 'Delete', danger: true }))) return;
  const failures: unknown[] = [];
  for (const entry of entries) await remove(entry).catch((error) => failures.push(error));
  if (failures.length > 0)
    toastError(failures[0], `${entries.length - failures.length} deleted – the others could not be deleted`);
}

/** One call takes a limited number of ids, and writes a file of its own. */
export async function exportEntries(entries: readonly SecretEntry[]): Promise<void> {
  for (let from = 0; from < entries.length; from += maxExportIds) {
    const ids = entries.slice(from, from + maxExportIds).map(({ id }) => id);
    const { file, count, skipped } = await rpc.call('secrets.export', { ids });
    const left =
      skipped > 0 ? pcText(` ${skipped} skipped (a group of free fields, or a value this PC cannot read).`) : '';
    const title = `${countOf(count, 'entry', 'entries')} exported`;
    showToast({ title, body: `${file} – it holds every value in plain text.${left}` }, exportNoticeMs);
  }
}

function remove({ id, target }: SecretEntry): Promise<unknown> {
  return rpc.call(target.group ? 'secrets.deleteGroup' : 'secrets.delete', { id });
}

function whatGoesWith({ usedByApp, target: { missing, fields } }: SecretEntry): string {
  if (usedByApp)
    return 'The app itself works with it (an account, a bridge or a calendar) – that stops until a new one is saved.';
  if (missing) return 'Its file is deleted.';
  const own = fields ? `Its ${countOf(fields.length, 'field goes', 'fields go')} with it. ` : '';
  return `${own}Agents using it lose access.`;
}
