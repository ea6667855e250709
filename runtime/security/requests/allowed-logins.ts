import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import type { LoginPass } from '../gate/gate-request.ts';

type Needed = Pick<Services, 'kv' | 'clock'>;

const ns = 'security.logins';
const forGood = 'always';

/** Signing in takes several steps, so a yes for once holds as long as one that no step has used yet. */
export function isLoginAllowed({ kv, clock }: Needed, login: LoginPass): boolean {
  const given = kv.get(ns, keyOf(login));
  return given === forGood || (typeof given === 'number' && clock.now() - given <= dayMs);
}

export function allowLogin({ kv, clock }: Needed, login: LoginPass, always: boolean): void {
  if (kv.get(ns, keyOf(login)) === forGood) return;
  kv.set(ns, keyOf(login), always ? forGood : clock.now(), clock.now());
}

function keyOf({ id, site }: LoginPass): string {
  return `${id} ${site}`;
}
