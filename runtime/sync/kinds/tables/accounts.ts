import { join } from 'node:path';
import { type EachField, textOrUndefined } from '../../../../common/columns.ts';
import { asText, type JsonObject } from '../../../../common/json.ts';
import { ownHomeProvider } from '../../../../common/models/coding-agents.ts';
import { isAccountProvider } from '../../../../common/models/providers.ts';
import { isSameLogin, type LoginIdentity } from '../../../models/accounts/sign-ins/homes/login-files.ts';
import type { Services } from '../../../services.ts';
import { keepSyncedAccount, removeSyncedAccount } from './remove-synced-account.ts';
import type { TableRules } from './table-kind.ts';

interface Login extends LoginIdentity {
  provider: string;
  auth: string;
  home?: string;
}

/** Each PC keeps the logins of its coding CLIs in folders of its own. */
export function accountRules(services: Services): TableRules {
  const { db, paths } = services;

  /** The same login would be used twice. */
  const isHereAlready = (login: Login) => {
    const { signIns } = services.accounts;
    return services.accounts
      .list()
      .filter(({ auth, provider }) => auth === 'cli' && provider === login.provider)
      .some((other) => (!hasOwnHome(other) && !hasOwnHome(login)) || isSameLogin(signIns.homes.whose(other), login));
  };

  const homeFor = (id: string, login: Login): string | null => {
    const needsOne = login.auth === 'cli' ? hasOwnHome(login) : login.home !== undefined;
    if (!needsOne || !isAccountProvider(login.provider) || !/^[\w-]{1,100}$/.test(id)) return null;
    return services.accounts.signIns.homes.ofOtherCompany(login)?.home ?? join(paths.accounts, login.provider, id);
  };

  return {
    retracts: true,
    view: ({ detected, this_pc_only, ...row }) =>
      this_pc_only === 1 || (detected === 1 && row.auth !== 'cli') ? undefined : row,
    write: ({ id, state: { home, detected: _, this_pc_only: __, ...row }, existed, store }) => {
      const login = readLogin({ ...row, home });
      keepSyncedAccount(services, id);
      if (existed) {
        if (isPrivate(id)) return 'kept';
        store(row);
      } else if (login.auth !== 'cli' || !isHereAlready(login)) {
        store({ ...row, home: homeFor(id, login) });
        db.afterCommit(() => services.accounts.signIns.homes.place(id));
      }
      followSwitch(id);
      return undefined;
    },
    drop: (id) => {
      if (!isPrivate(id)) removeSyncedAccount(services, id);
    },
  };

  /** The state is this PC's own, but switching the account on or off counts everywhere. */
  function followSwitch(id: string): void {
    const sql = `UPDATE accounts SET state = IIF(enabled, 'unknown', 'disabled')
      WHERE id = ? AND enabled = (state = 'disabled') RETURNING enabled`;
    if (db.get(sql, [id])?.enabled) db.afterCommit(() => services.accounts.startCheck(id));
  }

  function isPrivate(id: string): boolean {
    return db.get('SELECT 1 FROM accounts WHERE id = ? AND this_pc_only = 1', [id]) !== undefined;
  }
}

/** Without one, the account uses the login that its CLI has on each PC. */
function hasOwnHome({ provider, home }: Pick<Login, 'provider' | 'home'>): boolean {
  return ownHomeProvider(provider) && (provider !== 'gemini-cli' || home !== undefined);
}

function readLogin(row: JsonObject): Login {
  const { provider, auth, home, email, who } = row;
  return {
    provider: asText(provider),
    auth: asText(auth),
    home: textOrUndefined(home),
    email: textOrUndefined(email),
    who: textOrUndefined(who),
  } satisfies EachField<Login>;
}
