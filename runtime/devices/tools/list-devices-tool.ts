import { dropUndefined } from '../../../common/columns.ts';
import type { RelayState } from '../../../common/devices/relay-state.ts';
import type { PcView } from '../../../common/records/device.ts';
import { publicCaps } from '../../../common/records/device-caps.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { pcOutdated } from '../mesh/outdated.ts';
import { ownLoad, type PeerLoad, readPeerLoad } from '../mesh/peer-load.ts';
import { listPhones, type ReachablePhone } from '../phones/list-phones.ts';
import { agentHomes, agentsOn, oneHomeHint } from './agent-homes.ts';

const pingMs = 5 * secondMs;

export const listDevicesTool = defineTool({
  name: 'devices.list',
  description:
    "Lists this PC and the linked PCs: state, capabilities, load (free memory, agent turns at work), security (each PC's own mode, otherPcs), link (round trip, slow, clock offset), agents running there, homeFor (at home there), commOnly (no tools or agents); the linked phones. Tools with device: <number> run on any of the PCs; without it on the PC I work on. The company's ID, my own ID and the meeting server come with it; a new PC types one of the two IDs to link (devices.connect).",
  fields: {},
  category: 'read',
  does: 'reads',
  shows: 'inside',
  needs: {},
  describe: () => reversibleEffect('List linked PCs'),
  async run(_, { services }) {
    const { devices: mesh, pcs } = services;
    const views = mesh
      .list()
      .filter((device) => device.kind === 'pc')
      .filter(({ status }) => status !== 'revoked');
    const { name, n } = pcs.self() ?? {};
    return dropUndefined({
      youAreOn: name,
      thisDevice: n,
      ...mesh.hooks.company?.ids(),
      ...meetingServer(mesh.hooks.meeting?.state()),
      devices: await Promise.all(views.map((view) => describePc(services, view))),
      ...listedPhones(services),
      oneHome: oneHomeHint(services),
    });
  },
});

function meetingServer({ status, error }: Pick<RelayState, 'status' | 'error'> = { status: 'off' }) {
  if (status === 'off' || status === 'connected') return { meetingServer: status };
  return { meetingServer: 'connecting', meetingServerError: error };
}

async function describePc(services: Services, view: PcView) {
  const { id, n, name, self, status, caps, commOnly, personId, user, outdated, lastSeenAt } = view;
  const load = self ? ownLoad(services) : outdated ? undefined : await loadOf(services, id);
  const isOnline = load !== undefined;
  const { security, otherPcs, ...busy } = load ?? {};
  const { appPhones: _, ...shownCaps } = publicCaps(caps);
  return dropUndefined({
    n,
    name,
    thisPc: self || undefined,
    commOnly,
    online: isOnline,
    status: isOnline ? undefined : status === 'online' ? 'offline' : status,
    caps: shownCaps,
    agents: agentsOn(services, id),
    homeFor: agentHomes(services).flatMap(({ agent, homes }) => (homes.includes(id) ? agent.name : [])),
    load: busy.runs === undefined ? undefined : busy,
    security,
    otherPcs,
    user: personId ? user : undefined,
    outdated: outdated && pcOutdated(view).message,
    link: self || !isOnline ? undefined : services.devices.samples.read(id, services.clock.now()),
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

/** The phones that agents can reach, for `devices.list`. */
function listedPhones(services: Services) {
  const phones = listPhones(services);
  if (phones.length === 0) return {};
  const { pcs, devices, clock } = services;
  const here = pcs.nameOf() ?? 'this PC';
  return {
    phones: phones.map(({ id, name, via, use, pc = here }) => {
      const row = via === 'app' ? pcs.store.get(id) : undefined;
      return dropUndefined({
        n: row?.n,
        serial: id,
        name,
        via: via === 'app' ? 'Tamsel app' : 'ADB',
        commOnly: row?.commOnly,
        pc,
        phoneUse: use && phoneUse(use),
        link: row && devices.samples.read(id, clock.now()),
      });
    }),
    phoneNote: `phone.* works on these phones: without serial on the Tamsel app phone, another one with its serial; a phone on a PC other than ${here} with device: that PC.`,
  };
}

function phoneUse(use: NonNullable<ReachablePhone['use']>): string {
  return use === 'away' ? 'not connected right now' : use;
}
