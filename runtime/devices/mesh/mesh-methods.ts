import { isDeepStrictEqual } from 'node:util';
import { dropUndefined } from '../../../common/columns.ts';
import { linkRole } from '../../../common/devices/link-role.ts';
import { isPlainObject } from '../../../common/json.ts';
import { awayRecord } from '../../../common/records/device.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { hasMoved, isLeftNotice } from '../../storage/devices/goodbye.ts';
import { afterLeaving } from '../company/has-left.ts';
import { tellWhomItLeaves } from '../company/tell-of-new-device.ts';
import { passOnVouching } from '../company/vouchers.ts';
import type { PeerHandler } from '../link/peer-method-roles.ts';
import { mergedAddresses, toldCaps } from './device-info.ts';
import type { DeviceMesh } from './device-mesh.ts';
import { ownLoad } from './peer-load.ts';

export type MeshMethodsNeeds = Pick<
  Services,
  'clock' | 'log' | 'numbers' | 'pcs' | 'security' | 'notifications' | 'pwa' | 'turns' | 'people'
>;

type MeshMethod = 'ping' | 'device.caps' | 'device.addresses' | 'device.bye';

/** What any linked PC may ask of this one, an older one too. */
export function registerMeshMethods(services: MeshMethodsNeeds, mesh: DeviceMesh): void {
  const { pcs, numbers, clock, log } = services;
  const methods: Record<MeshMethod, PeerHandler> = {
    ping(_, caller) {
      const device = pcs.store.get(caller);
      const load = device && linkRole(device) === 'ceo' ? ownLoad(services) : undefined;
      return dropUndefined({ ok: true, at: clock.now(), load });
    },
    'device.caps': () => pcs.self()?.caps ?? {},
    'device.addresses'(params, caller) {
      const device = pcs.store.get(caller);
      if (!device || !isPlainObject(params)) return { ok: true };
      const addresses = mergedAddresses(params.addresses, device);
      const caps = toldCaps(params.caps) ?? device.caps;
      const hasNewCaps = !isDeepStrictEqual(caps, device.caps);
      if (hasNewCaps || !isDeepStrictEqual(addresses, device.addresses)) pcs.store.patch(caller, { addresses, caps });
      if (hasNewCaps) mesh.emit(caller);
      mesh.takeClients(caller, params.clients);
      return { ok: true };
    },
    'device.bye'(params, caller) {
      // Its answer goes out first.
      const leave = () => {
        const endLeft = afterLeaving(services, caller, hasMoved(params));
        tellWhomItLeaves(services, caller);
        mesh.hooks.company?.leaves?.(pcs.store.get(caller)?.publicKey ?? '');
        passOnVouching(numbers, caller, numbers.deviceByRef(caller)?.addedBy);
        mesh.revoke(caller);
        endLeft();
      };
      if (isLeftNotice(params)) setImmediate(() => guarded(log, 'a PC that left was not removed', leave));
      const away = awayRecord(params, clock.now());
      if (away) {
        pcs.store.patch(caller, { away });
        mesh.emit(caller);
      }
      return { ok: true };
    },
  };
  for (const [name, handler] of Object.entries(methods)) mesh.register(name as MeshMethod, handler, { floor: true });
}
