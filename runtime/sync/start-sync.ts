import { guarded } from '../../machine/log/log.ts';
import type { PeerMethod } from '../devices/company/company-rights.ts';
import { tellOfNewsWhileAway } from '../org/delivery/news-while-away.ts';
import type { Services } from '../services.ts';
import { rearmSchedules } from '../tasks/schedules/rearm-schedules.ts';
import { startFar } from './far/start-far.ts';
import { clearStoredHomes } from './files/home/clear-stored-homes.ts';
import { serveFiles } from './files/serve-files.ts';
import { makeRoomForEarlierLines } from './kinds/tables/earlier-lines.ts';
import { removeLeftThreads } from './kinds/tables/task-threads.ts';
import { followDevices } from './links/follow-devices.ts';
import { syncMethods } from './links/peer-methods.ts';
import { CatchUp } from './members/catch-up.ts';
import type { CompanyGates } from './members/company-gates.ts';
import { shareLineFiles } from './members/files-across.ts';
import { tellOfKeptSecrets } from './members/kept-secrets.ts';
import { noteLinkedTimes } from './members/linked-times.ts';
import { shareMembersName } from './members/members-name.ts';
import { tellOwnNotices } from './members/members-notices.ts';
import { shareMembersReads } from './members/members-reads.ts';
import { tellMembersOfNotes } from './members/notes-news.ts';
import { tellOfMissedPlans } from './members/plans-for-members.ts';
import { tellWhatIsShared } from './members/tell-what-is-shared.ts';

/** Starts company sync once the device network stands. Gives what stops it, in the other order. */
export function startSync(services: Services): () => void {
  const { sync, devices: mesh, log } = services;
  for (const [name, method] of Object.entries(syncMethods(services))) mesh.register(name as PeerMethod, method);
  guarded(log, 'no room made for earlier lines', () => makeRoomForEarlierLines(services.db));
  const placeSchedules = () => guarded(log, 'schedules not placed', () => rearmSchedules(services));
  // Each area that has to do with links joins them here, in the order in which its steps follow a link-up.
  const stops: (() => void)[] = [
    sync.links.join({ online: placeSchedules, offline: placeSchedules }),
    sync.links.join({ steady: (peer) => sync.records.versions.tellNow(sync.records, peer) }),
    sync.links.join({ told: () => removeLeftThreads(services) }),
    sync.links.join({ online: (id) => guarded(log, 'not noted as joined', () => noteJoined(services, id)) }),
  ];
  stops.push(
    serveFiles(services),
    sync.gatherer.start(),
    shareLineFiles(services, sync.gates as CompanyGates),
    tellMembersOfNotes(services),
    tellOfKeptSecrets(services),
    shareMembersName(services),
    tellOwnNotices(services),
    shareMembersReads(services),
    noteLinkedTimes(services),
    tellOfNewsWhileAway(services),
    tellOfMissedPlans(services),
    clearStoredHomes(services),
    new CatchUp(services, sync.gates as CompanyGates).attach(),
  );
  stops.push(
    sync.ledger.start(),
    sync.moves.start(),
    startFar(services),
    services.workStop.start(),
    followDevices(services),
  );
  tellWhatIsShared(services);
  return () => {
    for (const stop of stops.splice(0).reverse()) stop();
  };
}

/** Older versions left a partner invited whose PC had joined. */
function noteJoined({ people, numbers, pcs }: Services, deviceId: string): void {
  const device = pcs.store.get(deviceId);
  const personId = numbers.user(numbers.deviceByRef(deviceId)?.user ?? 0)?.ref ?? '';
  if (device && people.repo.get(personId)?.status === 'invited') people.joinedWith(personId, device);
}
