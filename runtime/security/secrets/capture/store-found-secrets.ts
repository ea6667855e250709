import type { SecretKind } from '../../../../common/records/secret.ts';
import { maskSecretPatterns } from '../../../../common/redaction/mask-secret-patterns.ts';
import { secretHandle, secretHandlePattern, secretIdOf } from '../../../../common/secrets/secret-handles.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { replaceWholeValue, wholeValuePositions } from '../masking/whole-value.ts';
import type { SecretVault } from '../secret-vault.ts';
import { newSecretId } from '../vault/new-secret-id.ts';
import { lineAt, secretLabelAt } from './secret-label.ts';

export interface Candidate {
  value: string;
  /** The label when no words introduce the value. */
  name: string;
  kind: SecretKind;
}

interface Captured {
  /** With handles in the place of the values. */
  text: string;
  /** Of the stored and the reused secrets, one for each distinct value. */
  ids: string[];
  /** Those of `ids` that were stored now. */
  newIds: string[];
}

/**
 * Stores the candidates that the vault does not hold yet. Call it inside a job of the vault's `captures`. `as`: the stored secret
 * that they are, or "new" though others have that value.
 */
export async function storeFoundSecrets(
  { secrets: vault }: Pick<Services, 'secrets'>,
  body: string,
  candidates: readonly Candidate[],
  chatId?: string,
  as?: string,
): Promise<Captured> {
  // Ids, labels and descriptions are made of the words around a value, and those may hold another one.
  const masked = (words: string) => maskSecretPatterns(vault.redact(words));
  const [secrets, groups] = [vault.store.ids('secrets'), vault.store.ids('secret_groups')];
  const fresh: (Candidate & { id: string })[] = [];
  const ids: string[] = [];
  let text = body;
  for (const candidate of new Map(candidates.map((found) => [found.value, found])).values()) {
    const { value, name } = candidate;
    let id = as ? as !== 'new' && as : storedIdOf(vault, value);
    if (!id) {
      const [position] = wholeValuePositions(text, value);
      const known = position === undefined ? '' : masked(lineAt(text.slice(0, position), position));
      id = newSecretId(vault.store, secrets, groups, secretLabelAt(known, known.length, name));
      secrets.push({ id });
      fresh.push({ ...candidate, id });
    }
    ids.push(id);
    text = replaceWholeValue(text, value, secretHandle(id));
  }
  for (const { id, value, name, kind } of fresh) {
    await vault.save({ id, kind, value, conversationId: chatId, ...wordsAround(masked(text), id, name) });
  }
  return { text, ids, newIds: fresh.map(({ id }) => id) };
}

/** A value that only begins with a stored one also masks to what looks like a handle, but to none that exists. */
function storedIdOf(vault: SecretVault, value: string): string | undefined {
  const id = secretIdOf(vault.redact(value));
  return id && vault.find(id) ? id : undefined;
}

function wordsAround(text: string, id: string, name: string): { label: string; description?: string } {
  const handle = secretHandle(id);
  const position = [...text.matchAll(secretHandlePattern)].find(([found]) => found === handle)?.index;
  if (position === undefined) return { label: name };
  const line = lineAt(text, position).trim();
  return { label: secretLabelAt(text, position, name), description: line === handle ? '' : firstChars(line, 1000) };
}
