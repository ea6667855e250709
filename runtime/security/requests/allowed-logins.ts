import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import type { LoginPass } from '../gate/gate-request.ts';
import { type Crowd, crowdKey } from './allowed-for-colleagues.ts';

type Needed = Pick<Services, 'kv' | 'clock'>;

const ns = 'security.logins';
const forGood = 'always';

/** Signing in takes several steps, so a yes for once holds as long as one that no step has used yet. */
export function isLoginAllowed({ kv, clock }: Needed, login: LoginPass, crowd?: Crowd): boolean {
  const given = kv.get(ns, keyOf(login, crowd));
  return given === forGood || (typeof given === 'number' && clock.now() - given <= dayMs);
}

export function allowLogin({ kv, clock }: Needed, login: LoginPass, always: boolean, crowd?: Crowd): void {
  const key = keyOf(login, crowd);
  if (kv.get(ns, key) === forGood) return;
  kv.set(ns, key, always ? forGood : clock.now(), clock.now());
}

/** The id names another secret from now on: no yes was given for that one. */
export function forgetLogins({ kv }: Pick<Services, 'kv'>, id: string): void {
  kv.deletePrefix(ns, `${id} `);
}

function keyOf({ id, site }: LoginPass, crowd?: Crowd): string {
  return [id, site, ...(crowd ? [crowdKey(crowd)] : [])].join(' ');
}
