import { expect, onTestFinished, test, vi } from 'vitest';
import type { LinkRole } from '../../../common/devices/link-role.ts';
import { askedMethods } from '../../../common/methods/changing-methods.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { registerCalendarAsk } from '../../calendar/peers/answer-calendar-ask.ts';
import { registerViewPeers } from '../../rpc/browser/view-peers.ts';
import { registerMembersPeer } from '../../rpc/chats/colleagues/members-peer.ts';
import { registerPeerMethods } from '../../rpc/devices/peer-methods.ts';
import { startSync } from '../../sync/start-sync.ts';
import { DeviceNetwork } from '../device-network.ts';
import { PeerMethodRoles } from '../link/peer-method-roles.ts';

/** Whose PC may call it here: another of the same leadership (c), a member's (m), or that of the company (e). */
const decided = `
  ping c m e                  device.caps c m e           device.addresses c m e      device.bye c m e
  company.state c m e         remote.requests c m e       remote.decide c m e         calendar.ask c m e
  files.path c m e            tabs.position c e           notices.show c e            sync.live c e
  sync.live.cancel c          browser.list c              tools.call c e              files.put c e
  computer.preview c e        side.open c e               security.answer c           system.update c
  pane.share c                pane.relay c m              pane.put c m e              pane.remove c m e
  calls.peer c m e            side.pull c m e             side.pullPart c m e         side.input c m e
  side.nav c m e              browser.pull c m e          browser.pullPart c m e      browser.input c m e
  browser.navigate c m e      browser.takeover c m e      sync.lists c m e            sync.have c m e
  sync.units c m e            sync.seen c m e             sync.digest c m e           sync.wakes c m e
  agents.handover c m         sync.ledger c               sync.file c                 logins.renew c m
  agents.models c             files.ofLine c m e          work.press c                splits.merge c
  notes.changed c e           computer.programs c         people.name c m
  people.notices c m          people.reads c m e`;
const roles = { c: 'ceo', m: 'employee', e: 'employer' } as const satisfies Record<string, LinkRole>;

test('each method for linked PCs serves those whose PCs may call it, and no method comes without a decision', async () => {
  const register = vi.spyOn(PeerMethodRoles.prototype, 'register');
  onTestFinished(() => register.mockRestore());
  const services = await testServices();
  const network = new DeviceNetwork(services, () => 'off', vi.fn());
  onTestFinished(() => network.stop());
  await network.island.start();
  registerPeerMethods(services);
  registerViewPeers(services);
  registerMembersPeer(services, { call: vi.fn() });
  registerCalendarAsk(services);
  onTestFinished(startSync(services));

  const methods = register.mock.contexts[0] as PeerMethodRoles;
  const names = new Set(register.mock.calls.map(([name]) => name));
  const mayCall = (name: string, role: LinkRole) => methods.resolve(name, role) === methods.own(name);
  const found = [...names].map((name) =>
    [name, ...Object.entries(roles).flatMap(([letter, role]) => (mayCall(name, role) ? letter : []))].join(' '),
  );
  // What members write in the company's chats and tasks, on its own PCs as on theirs.
  const asked = askedMethods.map((name) => `${name} c m`);
  expect(found.sort()).toEqual([...decided.trim().split(/\s{2,}/), ...asked].sort());
});
