import { findSecrets } from '../../../../common/redaction/find-secrets.ts';
import type { Services } from '../../../services.ts';
import { storeFoundSecrets } from './store-found-secrets.ts';

/**
 * Hands `save` the person's unsent line with handles in the place of its keys. The page keeps the line as it was
 * typed, and saves it at every pause: a key that has grown or shrunk since the last save is still the same secret.
 */
export function captureDraft(services: Services, chatId: string, text: string, save: (text: string) => void) {
  const { secrets: vault } = services;
  const found = findSecrets(text);
  const { drafted } = vault.captures;
  if (found.length === 0 && vault.captures.isIdle) {
    drafted.delete(chatId);
    return save(text);
  }
  // Also a draft without keys waits its turn, or the one before it would be saved after it.
  return vault.captures.run(async () => {
    const values = [...new Set(found.map(({ value }) => value))];
    const earlier = drafted.get(chatId) ?? new Map<string, string>();
    for (const [old, id] of earlier) {
      const value = values.includes(old) ? undefined : values.find((key) => key.startsWith(old) || old.startsWith(key));
      const row = vault.store.secret(id);
      if (value && row?.uses === 0) await vault.save({ id, label: row.label, kind: row.kind, value });
    }
    const captured = await storeFoundSecrets(services, text, found, chatId);
    const own = new Set([...earlier.values(), ...captured.newIds]);
    const pairs = captured.ids.map((id, index) => [values[index] ?? '', id] as const);
    drafted.set(chatId, new Map(pairs.filter(([, id]) => own.has(id))));
    save(captured.text);
  });
}
