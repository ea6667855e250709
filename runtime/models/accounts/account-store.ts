import type { Account } from '../../../common/records/account.ts';
import { accountColumns, accountColumnsHere } from '../../../common/records/account-columns.ts';
import { RowForm } from '../../../common/records/record-of.ts';
import type { Log } from '../../../machine/log/log.ts';
import type { Database } from '../../storage/database.ts';

const form = new RowForm({ ...accountColumns, ...accountColumnsHere });

/** The table `accounts`. Only the accounts service writes it, so that every change is announced. */
export class AccountStore {
  constructor(
    private readonly db: Database,
    private readonly log: Log,
  ) {}

  list(): Account[] {
    return this.db.all('SELECT * FROM accounts ORDER BY priority, created_at').map((row) => form.read(row, {}));
  }

  get(id: string): Account | undefined {
    const row = this.db.get('SELECT * FROM accounts WHERE id = ?', [id]);
    return row && form.read(row, {});
  }

  /** A new row is read back, since a trigger gives a ChatGPT login its voice. A replace would fire it again. */
  save(account: Account): Account {
    const isNew = !this.get(account.id);
    const row = form.store(account);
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
