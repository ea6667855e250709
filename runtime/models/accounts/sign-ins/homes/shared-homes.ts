import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../../../common/attempt.ts';
import { dropUndefined } from '../../../../../common/columns.ts';
import type { Outside } from '../../../../outside/outside.ts';
import { homeLogin } from './home-login.ts';
import { loginFiles } from './home-places.ts';
import { heldLogin, type LoginIdentity } from './login-files.ts';

/** A login home that some company on this PC made. */
export interface SharedHome extends LoginIdentity {
  provider: 'codex' | 'claude';
  /** The folder's name. */
  id: string;
  home: string;
  signedIn?: boolean;
}

export function sharedHomes(accountsFolder: string, outside: Outside): SharedHome[] {
  return (['codex', 'claude'] as const).flatMap((provider) => {
    const entries = attempt(() => readdirSync(join(accountsFolder, provider), { withFileTypes: true })) ?? [];
    return entries
      .filter((entry) => entry.isDirectory() && /^[\w-]{1,100}$/.test(entry.name))
      .map(({ name: id }) => {
        const home = join(accountsFolder, provider, id);
        const { email, who, signedOut } = homeLogin(home);
        const held = heldLogin({ provider, home }, outside);
        const hasLogin = loginFiles(provider).length > 0 ? held.at > 0 : undefined;
        const signedIn = signedOut === undefined && hasLogin;
        return dropUndefined({ provider, id, home, email: held.email ?? email, who: held.who ?? who, signedIn });
      });
  });
}
