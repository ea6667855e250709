import { boolToInt, orNull } from '../../../common/columns.ts';
import { newId, systemId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { type CalendarSource, sourceFromRow } from '../../../common/records/calendar-source.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { SaveSecretRequest } from '../../security/secrets/vault/save-secret.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import type { KvStore } from '../../storage/kv-store.ts';

const namespace = 'calendar-sources';

const columns = {
  label: 'label',
  color: 'color',
  visible: 'visible',
  writable: 'writable',
  secretId: 'secret_id',
  writeCalendarId: 'write_calendar_id',
  syncToken: 'sync_token',
  pcDeviceId: 'pc_device_id',
  status: 'status',
  error: 'error',
  lastSyncAt: 'last_sync_at',
} satisfies Record<keyof Omit<CalendarSource, 'id' | 'ownerId' | 'kind' | 'createdAt'>, string>;

type Patchable = keyof typeof columns;

/** Null clears a field. */
type SourcePatch = { [Name in Patchable]?: CalendarSource[Name] | null };

/** The connected calendars, and what their providers keep from one read to the next. */
export class CalendarSourceRepo {
  constructor(
    private readonly db: Database,
    private readonly kv: KvStore,
  ) {}

  list(ownerId?: string): CalendarSource[] {
    const condition = ownerId === undefined ? '' : 'WHERE owner_id = :ownerId';
    return this.db
      .all(
        `SELECT * FROM calendar_sources ${condition} ORDER BY created_at, id`,
        ownerId === undefined ? {} : { ownerId },
      )
      .map(sourceFromRow);
  }

  get(id: string): CalendarSource | undefined {
    const row = this.db.get('SELECT * FROM calendar_sources WHERE id = ?', [id]);
    return row && sourceFromRow(row);
  }

  insert({ id, ownerId, kind, createdAt, ...source }: CalendarSource): void {
    this.db.tx(() => {
      this.db.run(
        'INSERT INTO calendar_sources (id, owner_id, kind, label, created_at) VALUES (:id, :ownerId, :kind, :label, :createdAt)',
        { id, ownerId, kind, label: source.label, createdAt },
      );
      this.patch(id, source);
    });
  }

  patch(id: string, fields: SourcePatch): void {
    const names = (Object.keys(columns) as Patchable[]).filter((name) => fields[name] !== undefined);
    if (names.length === 0) return;
    const assignments = names.map((name) => `${columns[name]} = :${name}`).join(', ');
    const values = names.map((name) => {
      const value = orNull(fields[name]);
      return [name, typeof value === 'boolean' ? boolToInt(value) : value];
    });
    this.db.run(`UPDATE calendar_sources SET ${assignments} WHERE id = :id`, { ...Object.fromEntries(values), id });
  }

  delete(id: string): void {
    this.db.tx(() => {
      this.db.run('DELETE FROM calendar_sources WHERE id = ?', [id]);
      this.kv.delete(namespace, id);
    });
  }

  state(id: string): JsonObject {
    return this.kv.get<JsonObject>(namespace, id) ?? {};
  }

  setState(id: string, state: JsonObject, at: number): void {
    this.kv.set(namespace, id, state, at);
  }
}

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
