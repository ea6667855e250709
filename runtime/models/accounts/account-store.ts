import {
  boolToInt,
  eachField,
  intToBool,
  jsonObject,
  numberOrUndefined,
  orNull,
  type Row,
  textOrUndefined,
  toJson,
} from '../../../common/columns.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Log } from '../../../machine/log/log.ts';
import type { Database, SqlValue } from '../../storage/database.ts';

/** The table `accounts`. Only the accounts service writes it, so that every change is announced. */
export class AccountStore {
  constructor(
    private readonly db: Database,
    private readonly log: Log,
  ) {}

  list(): Account[] {
    return this.db.all('SELECT * FROM accounts ORDER BY priority, created_at').map(accountFromRow);
  }

  get(id: string): Account | undefined {
    const row = this.db.get('SELECT * FROM accounts WHERE id = ?', [id]);
    return row && accountFromRow(row);
  }

  /** A new row is read back, since a trigger gives a ChatGPT login its voice. A replace would fire it again. */
  save(account: Account): Account {
    const isNew = !this.get(account.id);
    const row = rowOf(account);
    const columns = Object.keys(row);
    const changing = columns.filter((column) => column !== 'id' && column !== 'created_at');
    this.db.run(
      `INSERT INTO accounts (${columns}) VALUES (${columns.map((column) => `:${column}`)})
       ON CONFLICT (id) DO UPDATE SET ${changing.map((column) => `${column} = excluded.${column}`)}`,
      row,
    );
    if (!isNew) return account;
    this.log.info('account added', { account: account.id, provider: account.provider });
    return this.get(account.id) ?? account;
  }

  remove(id: string): void {
    const row = this.db.get('DELETE FROM accounts WHERE id = ? RETURNING provider', [id]);
    if (row) this.log.info('account removed', { account: id, provider: row.provider });
  }
}

function accountFromRow(row: Row): Account {
  return eachField<Account>({
    id: String(row.id),
    provider: row.provider as Account['provider'],
    label: String(row.label),
    auth: row.auth as Account['auth'],
    home: textOrUndefined(row.home),
    baseUrl: textOrUndefined(row.base_url),
    secretId: textOrUndefined(row.secret_id),
    envVar: textOrUndefined(row.env_var),
    state: row.state as Account['state'],
    plan: textOrUndefined(row.plan),
    email: textOrUndefined(row.email),
    limits: jsonObject(row.limits),
    coolingUntil: numberOrUndefined(row.cooling_until),
    priority: Number(row.priority),
    enabled: intToBool(row.enabled),
    detected: intToBool(row.detected),
    deviceId: textOrUndefined(row.device_id),
    createdAt: Number(row.created_at),
    checkedAt: numberOrUndefined(row.checked_at),
    credits: intToBool(row.credits) || undefined,
    extraUsage: intToBool(row.extra_usage) || undefined,
    thisPcOnly: intToBool(row.this_pc_only) || undefined,
    planVoice: intToBool(row.plan_voice) || undefined,
    ownServer: row.own_server === null ? undefined : intToBool(row.own_server),
    hold: jsonObject(row.hold),
    checkMessage: textOrUndefined(row.check_message) || undefined,
  });
}

/** The column that keeps a field: "baseUrl" is in `base_url`. */
type ColumnOf<Field> = Field extends `${infer First}${infer Rest}`
  ? `${First extends Lowercase<First> ? First : `_${Lowercase<First>}`}${ColumnOf<Rest>}`
  : '';

function rowOf(account: Account): Record<ColumnOf<keyof Account>, SqlValue> {
  return {
    id: account.id,
    provider: account.provider,
    label: account.label,
    auth: account.auth,
    home: orNull(account.home),
    base_url: orNull(account.baseUrl),
    secret_id: orNull(account.secretId),
    env_var: orNull(account.envVar),
    state: account.state,
    plan: orNull(account.plan),
    email: orNull(account.email),
    limits: account.limits ? toJson(account.limits) : null,
    cooling_until: account.coolingUntil === undefined ? null : Math.ceil(account.coolingUntil),
    priority: account.priority,
    enabled: boolToInt(account.enabled),
    detected: boolToInt(account.detected),
    device_id: orNull(account.deviceId),
    created_at: account.createdAt,
    checked_at: orNull(account.checkedAt),
    credits: boolToInt(account.credits),
    extra_usage: boolToInt(account.extraUsage),
    this_pc_only: boolToInt(account.thisPcOnly),
    plan_voice: boolToInt(account.planVoice),
    own_server: account.ownServer === undefined ? null : boolToInt(account.ownServer),
    hold: account.hold ? toJson(account.hold) : null,
    check_message: orNull(account.checkMessage),
  };
}
