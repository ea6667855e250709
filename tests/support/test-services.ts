import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { toJson } from '../../common/columns.ts';
import type { PeerAnswer } from '../../common/devices/peer-answer.ts';
import { metaFields } from '../../common/records/line-columns.ts';
import type { Clock } from '../../common/time/clock.ts';
import { FakeHost } from '../../fakes/fake-host.ts';
import { MessageStore } from '../../runtime/org/chats/stores/message-store.ts';
import type { Environment } from '../../runtime/outside/addresses.ts';
import type { Services } from '../../runtime/services.ts';
import { buildServices } from '../../runtime/start/build-services.ts';
import { runShutdownSteps } from '../../runtime/start/run-shutdown-steps.ts';
import { shutdownSteps } from '../../runtime/start/shutdown-steps.ts';
import { ensureDataFolders, makeDataPaths } from '../../runtime/storage/data-paths.ts';
import { resourcesDir } from '../../scripts/folders.ts';
import { emptyMachine } from './empty-machine.ts';
import { ManualClock } from './manual-clock.ts';
import { type MemoryLog, memoryLog } from './memory-log.ts';
import { watchForSilentWrites } from './silent-writes.ts';
import { tempFolder } from './temp-folder.ts';

/** What another device answers may be anything. */
type StandIn<Service> = {
  [Key in keyof Service]?: Service[Key] extends (...args: infer Args) => Promise<PeerAnswer>
    ? (...args: Args) => Promise<unknown>
    : Service[Key];
};

export type StandIns = { [Name in keyof Services]?: StandIn<Services[Name]> };

type TestServices = Services & { clock: ManualClock; log: MemoryLog; host: FakeHost };

/** The real container on this data folder, as the next start finds it. Whoever calls this closes it. */
export async function servicesIn(
  data: string,
  outside: Services['outside'],
  clock: Clock = new ManualClock(),
): Promise<Services> {
  const paths = makeDataPaths({ data, workspace: join(data, 'workspace'), resources: resourcesDir });
  const { services } = await buildServices({
    host: new FakeHost({ dataDir: paths.data, resourcesDir: paths.resources }),
    outside,
    paths: ensureDataFolders(paths),
    log: memoryLog(),
    clock,
    version: '1.0.0',
    fakeEngine: true,
    launchToken: 'otl_launch-token',
  });
  return services;
}

/**
 * The real container on a fresh folder, closed when the test ends. Scheduler and dispatcher are not started,
 * so wakes stay in their queue to be looked at. `standIns` replace services, or parts of them. A write that no page would
 * hear of fails the test, and so does one that the company would not get from a member's PC.
 */
export async function testServices(standIns: StandIns = {}, env?: Environment): Promise<TestServices> {
  const services = await servicesIn(tempFolder(), emptyMachine(tempFolder(), env));
  // The steps close the services that were built, whatever stands in for them meanwhile.
  const steps = shutdownSteps({ ...services });
  const silentWrite = watchForSilentWrites(services);
  const lateMark = watchForLateMarks(services.chats.messageStore);
  onTestFinished(async () => {
    // A test may have killed and closed it.
    const wrong = (services.db.isOpen && silentWrite()) || lateMark();
    await runShutdownSteps(steps, memoryLog());
    if (wrong) throw wrong;
  });
  return Object.assign(services, standIns) as TestServices;
}

/** Of a posted line, the company takes from a member's PC only what `metaFields` lets change. Gives the first other change. */
function watchForLateMarks(lines: MessageStore): () => Error | undefined {
  let found: Error | undefined;
  lines.update = (line) => {
    const before = lines.get(line.id);
    const isPosted = before?.state === 'final';
    const changed = Object.entries(metaFields).find(
      ([name, { fromMember }]) =>
        isPosted &&
        fromMember !== 'none' &&
        !fromMember.later &&
        toJson({ ...before.meta }[name]) !== toJson({ ...line.meta }[name]),
    );
    if (changed)
      found ??= new Error(
        `"${changed[0]}" of a posted line changes: say so in \`metaFields\`, or the company never hears of it from a member's PC.`,
      );
    MessageStore.prototype.update.call(lines, line);
  };
  return () => found;
}
