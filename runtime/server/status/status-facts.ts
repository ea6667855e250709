import { attempt } from '../../../common/attempt.ts';
import type { RelayState } from '../../../common/devices/relay-state.ts';
import { hasRefusedKey, isOutOfReach, stateAt } from '../../../common/models/accounts/blocked.ts';
import { accountHoldText } from '../../../common/models/accounts/hold-text.ts';
import { serverElsewhere } from '../../../common/models/server-base-url.ts';
import type { AccountState } from '../../../common/records/account.ts';
import type { Bridge } from '../../../common/records/bridge.ts';
import { cleanName } from '../../../common/text/clean-name.ts';
import { listPhones } from '../../devices/phones/list-phones.ts';
import { deviceStatusLines, syncStatusLine } from '../../devices/status-lines.ts';
import { BridgeStore } from '../../org/bridges/bridge-store.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { openFileProblems } from '../../storage/text-files/open-file-problems.ts';
import { checkInCounts } from '../../turns/check-ins/agent-work-state.ts';
import { BootState } from '../boot/boot-state.ts';

export interface EngineFact {
  name: string;
  state: AccountState;
  /** It has no page to sign in on. */
  byKey?: boolean;
  /** A service on the web that cannot be reached. */
  away?: boolean;
  /** Where its server runs, unless on this PC. */
  host?: string;
  hold?: string;
  why?: string;
}

export type BridgeFact = Pick<Bridge, 'status' | 'error'>;

export interface SettingsFact {
  held: string[];
  notice?: string;
  editCopied: boolean;
}

export type StatusFacts = Partial<ReturnType<typeof gatherFacts>>;

/** The free bytes of the disk that holds a folder. */
export type DiskProbe = (folder: string) => number;

/**
 * A fact that cannot be read is absent: it is never taken for fine.
 * Nothing is logged: a warning would ask for the next write of the file, and so on without end.
 */
export function gatherFacts(services: Services, meeting: RelayState | undefined, disk: DiskProbe) {
  return {
    boot: attempt(() => new BootState(services.paths.data).read()),
    engines: attempt(() => engineFacts(services)),
    memory: attempt(() => services.ramGate.state()),
    retries: attempt(() => services.wakes.retries()),
    devices: attempt(() => deviceStatusLines(services)),
    sync: attempt(() => syncStatusLine(services)),
    meeting,
    phones: attempt(() => listPhones(services)),
    apps: attempt(() => services.apps.list()),
    bridges: attempt((): BridgeFact[] => new BridgeStore(services.db).list()),
    voice: attempt(() => services.stt.state()),
    settings: attempt(() => settingsFact(services)),
    files: openFileProblems.list(),
    numbers: attempt(() => ({ self: services.numbers.self() })),
    sandbox: services.host.app.sandboxOff,
    disk: attempt(() => disk(services.paths.data)),
    checkIns: attempt(() => checkInCounts(services)),
  };
}

function settingsFact({ settings }: Services): SettingsFact {
  return { held: settings.held(), notice: settings.notice(), editCopied: settings.editCopied() };
}

function engineFacts(services: Services): EngineFact[] {
  const now = services.clock.now();
  return services.accounts
    .list()
    .filter(({ enabled, state }) => enabled && state !== 'disabled')
    .map((account) => ({
      name: cleanName(account.label, account.email),
      state: hasRefusedKey(account) ? 'needs_login' : stateAt(account, now),
      byKey: account.auth !== 'cli',
      away: isOutOfReach(account),
      host: serverElsewhere(account),
      hold: accountHoldText(account, now, personZone(services)),
      why: account.checkMessage,
    }));
}
