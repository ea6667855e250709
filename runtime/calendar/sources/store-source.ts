import { newId, systemId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { SaveSecretRequest } from '../../security/secrets/vault/save-secret.ts';
import type { Services } from '../../services.ts';
import type { CalendarSourceRepo } from './calendar-source-repo.ts';

type NewSource = Pick<CalendarSource, 'ownerId' | 'kind' | 'label' | 'writable' | 'lastSyncAt'>;

/** Stores a connected calendar with its secret. A failure leaves neither. */
export async function storeSource(
  { secrets, db, clock, log }: Services,
  sources: CalendarSourceRepo,
  secret: SaveSecretRequest,
  { label, ...given }: NewSource,
  state?: JsonObject,
): Promise<CalendarSource> {
  const { id: secretId } = await secrets.save({ ...secret, createdBy: systemId });
  const createdAt = clock.now();
  const flags = { visible: true, status: 'ok' } as const;
  const source: CalendarSource = {
    id: newId('cal'),
    label: firstChars(label, 80),
    ...given,
    ...flags,
    secretId,
    createdAt,
  };
  try {
    db.tx(() => {
      sources.insert(source);
      if (state) sources.setState(source.id, state, createdAt);
    });
  } catch (error) {
    guarded(log, 'calendar source secret not removed', () => secrets.remove(secretId));
    throw error;
  }
  return source;
}
