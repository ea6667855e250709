import { OstrelError } from '../../../common/errors.ts';
import { asObject, asText } from '../../../common/json.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { userRow } from '../../storage/numbers/user-rows.ts';
import { refuseFlood } from '../../visibility/bring-limit.ts';

type Needs = Pick<
  Services,
  | 'bus'
  | 'clock'
  | 'db'
  | 'devices'
  | 'kv'
  | 'log'
  | 'notifications'
  | 'numbers'
  | 'pcs'
  | 'people'
  | 'settings'
  | 'sync'
>;

/** `was`: how the company called them, as far as their PC knew. */
interface NewName {
  name: string;
  was: string;
}

const place = ['company.employer', 'name'] as const;

/** Who changes their name on their own PC goes by it in the company too, once one of its PCs is in reach. */
export function shareMembersName(services: Needs): () => void {
  const { bus, clock, db, devices, kv, log, notifications, numbers, pcs, settings, sync } = services;
  devices.register('people.name', (sent, caller) => takeName(services, caller, asObject(sent)));

  async function tell(): Promise<void> {
    const renamed = kv.get<NewName>(...place);
    const pc = renamed && pcs.ofCompany().find(({ id }) => devices.isOnline(id));
    if (!pc) return;
    try {
      await devices.call(pc.id, 'people.name', renamed);
    } catch (error) {
      if (!(error instanceof OstrelError) || !['conflict', 'bad_request'].includes(error.code)) throw error;
      notifications.notify(
        { person: pcs.person() },
        {
          kind: 'important',
          title: `The company still calls you ${renamed.was}`,
          body:
            error.code === 'conflict'
              ? `Somebody there goes by ${renamed.name} already. Add a surname or an initial in Settings › General.`
              : `${renamed.name} is no name that it can take. Choose another one in Settings › General.`,
          route: '#/settings/general',
          tag: 'name',
        },
      );
    }
    if (kv.get<NewName>(...place)?.name === renamed.name) kv.delete(...place);
  }
  const tellSoon = () => void guardedAsync(log, 'the company was not told of the new name', tell);
  let known = settings.get().profile.name.trim();
  const stops = [
    bus.on('settings.updated', ({ profile }) => {
      const name = profile.name.trim();
      if (name === known) return;
      known = name;
      // The entry itself: here they go by their profile.
      const listed = userRow(db, numbers.self()?.user ?? 0)?.facts?.name ?? '';
      if (!name || name === listed || pcs.ofCompany().length === 0) return;
      kv.set(...place, { name, was: kv.get<NewName>(...place)?.was ?? listed } satisfies NewName, clock.now());
      tellSoon();
    }),
    sync.links.join({ steady: tellSoon }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Whoever leads the company may have renamed them meanwhile: that stays. */
function takeName(services: Needs, deviceId: string, { name, was }: { name?: unknown; was?: unknown }) {
  const { pcs, people } = services;
  const pc = pcs.store.get(deviceId);
  const colleague = people.repo.get((pc && pcs.memberAt(pc)) ?? '');
  if (!colleague || colleague.status === 'revoked')
    throw new OstrelError('forbidden', 'Only members of the company change their name in it.');
  if (colleague.name !== was || name === was) return { ok: true };
  refuseFlood(services, colleague.id, 'changes');
  people.save({ id: colleague.id, name: asText(name) }, colleague.id);
  return { ok: true };
}
