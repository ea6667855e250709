import { dropUndefined } from '../../../common/columns.ts';
import type { Device, DeviceView } from '../../../common/records/device.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { ownLoad, type PeerLoad, readPeerLoad } from '../mesh/peer-load.ts';

const pingMs = 5 * secondMs;

export const listDevicesTool = defineTool({
  name: 'devices.list',
  description:
    "Lists this PC and the linked PCs: state, load (free memory, agent turns at work), security (each PC's own mode), link (round trip), agents running there. Tools with device: <number> run on any of the PCs; without it on this one.",
  fields: {},
  category: 'read',
  needs: {},
  describe: () => reversibleEffect('List linked PCs'),
  async run(_, { services }) {
    const views = services.devices.list().filter(({ kind, status }) => kind === 'pc' && status !== 'revoked');
    const devices = await Promise.all(views.map((view) => describePc(services, view)));
    const { name, n } = services.pcs.self() ?? {};
    return dropUndefined({ youAreOn: name, thisDevice: n, devices });
  },
});

async function describePc(services: Services, view: DeviceView) {
  const { id, n, name, self, status, commOnly, link, outdated, lastSeenAt } = view;
  const load = self ? ownLoad(services) : outdated ? undefined : await loadOf(services, id);
  const isOnline = load !== undefined;
  return dropUndefined({
    n,
    name,
    thisPc: self || undefined,
    commOnly,
    online: isOnline,
    status: isOnline ? undefined : status === 'online' ? 'offline' : status,
    agents: agentsOn(services, view),
    load: load && { freeMemoryMb: load.freeMemoryMb, runs: load.runs },
    security: load?.security,
    otherPcs: load?.otherPcs,
    link: self || !isOnline ? undefined : link,
    lastSeen: self || lastSeenAt === undefined ? undefined : new Date(lastSeenAt).toISOString(),
  });
}

/** A PC that is not of this one's leadership says only that it is there. */
async function loadOf({ devices }: Services, id: string): Promise<Partial<PeerLoad> | undefined> {
  try {
    return readPeerLoad(await devices.ping(id, { timeoutMs: pingMs })) ?? {};
  } catch {
    return undefined;
  }
}

function agentsOn({ org, pcs }: Services, { id, self }: Pick<Device, 'id' | 'self'>): string[] {
  const there = org.list().filter((agent) => (pcs.agentElsewhere(agent.id) ?? (self ? id : undefined)) === id);
  return there.map(({ name }) => name);
}
