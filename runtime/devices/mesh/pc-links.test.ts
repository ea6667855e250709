import { expect, test } from 'vitest';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { LinkChannel } from '../link/link-channel.ts';
import type { PeerRpc } from '../link/peer-rpc.ts';
import { PcLinks } from './pc-links.ts';

test('a member’s PC that would merge the company’s lists by its own rules links for its update only', async () => {
  const services = await testServices();
  const { numbers, pcs, people } = services;
  const user = { member: numbers.userOf(people.save({ name: 'Ann' }).id)?.n ?? 0, owner: 1 };
  const links = new PcLinks(services, () => {});
  const linksForUpdateOnly = (whose: 'member' | 'owner', protocol: number) => {
    const device = testDevice(`${whose}${protocol}`, { publicKey: `${whose}${protocol}` });
    const entry = { n: 10 * user[whose] + protocol, user: user[whose], kind: 'pc', ref: device.id } as const;
    const about = { name: device.name, key: device.publicKey ?? '', addedAt: 1, commOnly: false };
    numbers.put({ list: 'devices', entry: { ...entry, ...about } });
    pcs.emit(device.id);
    const peer = { id: device.id, version: { p: protocol } };
    const channel = { peer, closed: false, onClose() {}, close() {} } as unknown as LinkChannel;
    return links.attach(channel, {} as PeerRpc, device.id).isOutdated;
  };
  expect([3, 4].map((protocol) => linksForUpdateOnly('member', protocol))).toEqual([true, false]);
  expect([1, 2, 3].map((protocol) => linksForUpdateOnly('owner', protocol))).toEqual([true, false, false]);
});
