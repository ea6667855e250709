import { isOtherHuman } from '../../../../../../../common/ids.ts';
import { insideSecretHandle } from '../../../../../../../common/redaction/find-secrets.ts';
import { askChoice } from '../../../../../controls/layers/ask.ts';
import { runOrNotify, showToast } from '../../../../../controls/notices/toasts.ts';
import { workplaceOf } from '../../../../../data/company-pcs.ts';
import type { Line } from '../../../../../data/lines/line.ts';
import { allAgentsById } from '../../../../../data/organisation.ts';
import { rpc } from '../../../../../foundation/link/rpc.ts';
import { canCall } from '../../../../../foundation/link/session.ts';

export function canSaveSecretFrom({ state, authorId, authorKind, kind }: Line): boolean {
  const isChangeable = state === 'final' && !isOtherHuman(authorId) && (authorKind !== 'human' || kind === 'text');
  const author = allAgentsById.value.get(authorId);
  // On a member's PC, what the company's agents wrote is changed there.
  const isCompanys = author?.ofCompany && workplaceOf(author).ofCompany;
  return isChangeable && !isCompanys && canCall('secrets.fromMessage');
}

/** The marked text, when it can be taken out of the line as it stands. */
export function selectionToSave(line: Line, marked: string): string {
  const value = marked.trim();
  return line.body.includes(value) && !insideSecretHandle(line.body, value) && canSaveSecretFrom(line) ? value : '';
}

/** Without a value, every key that the line holds. */
export async function saveSecretFromMessage({ id }: Line, value?: string): Promise<void> {
  await runOrNotify(async () => {
    const save = (as?: string) => rpc.call('secrets.fromMessage', { messageId: id, value, as });
    const first = await save(value && 'ask');
    const as = first.known && (await whichPassword(first.known));
    if (first.known && !as) return;
    const { ids } = as ? await save(as) : first;
    const title = ids.length > 1 ? `Saved ${ids.length} keys in Secrets` : 'Saved in Secrets';
    showToast({ title, body: 'The message shows the handle now; agents use it, never the value.' }, 4000);
  }, 'Not saved as secret');
}

/** People use a password in several places, and the message says to nobody but them for which it is. */
function whichPassword(known: readonly { id: string; name: string }[]): Promise<string | undefined> {
  const choices = known.map(({ id, name }) => ({ value: id, label: name }));
  return askChoice({
    title: 'Which password is it?',
    body: 'You have saved the same password before. Another one gets an entry of its own, and changes by itself.',
    choices: [...choices, { value: 'new', label: 'Another one' }],
    confirmLabel: 'Save',
  });
}
