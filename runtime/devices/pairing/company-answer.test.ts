import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { newKeyPair, rawPublicKey } from '../../storage/devices/keys.ts';
import { CompanyOfMembers } from '../../sync/members/company-of-members.test-support.ts';
import { CompanyIsland } from '../company/company-island.ts';
import { buildCompanyAnswer } from './company-answer.ts';
import { openGrant, sealGrant } from './pairing-crypto.ts';

test('a company of thousands that has removed many devices still takes one in, also through the relay', async () => {
  const services = await testServices();
  const island = new CompanyIsland(services, async () => {});
  await island.keys.make();
  const newKey = () => toBase64Url(rawPublicKey(newKeyPair().publicKey));
  for (let n = 0; n < 60; n++) {
    services.pcs.store.upsert(testDevice(`Old ${n}`, { publicKey: newKey() }));
    services.pcs.emit(`Old ${n}`);
    await island.remove([`Old ${n}`]);
  }
  const { numbers } = services;
  const [owner] = numbers.users();
  const agents = Array.from({ length: 4000 }, (_, n) => ({ ...owner!, n: n + 2, role: 'member' as const }));
  vi.spyOn(numbers, 'users').mockReturnValue([owner!, ...agents]);

  const secret = new Uint8Array(32);
  const sealed = (isShort: boolean) => {
    const answer = buildCompanyAnswer(services, island, { publicKey: island.selfKey, companyName: 'Acme', isShort });
    return sealGrant(secret, secret, answer);
  };
  expect(openGrant(secret, secret, sealed(false))).toMatchObject({ company: { name: 'Acme' } });
  expect(sealed(true).length).toBeLessThan(16_000);
});

test('a device that joins hears of no agent by name whom its person may not see', async () => {
  const { home, office, anns, ann } = await CompanyOfMembers.start();
  const { services } = home;
  const hire = (name: string) => services.agents.create({ name, createdBy: humanId }).id;
  const [mara] = [hire('Mara'), hire('Sol')];
  services.people.save({ id: ann, scopes: { spaces: [], startChats: true, assignAgents: true } });
  services.chats.create({ title: 'Launch', agentIds: [mara], people: [ann], createdBy: humanId });
  const island = new CompanyIsland(services, async () => {});
  await island.keys.make();
  const agentsNamedTo = ({ id }: { id: string }) => {
    const publicKey = services.pcs.store.get(id)?.publicKey ?? '';
    const { users } = buildCompanyAnswer(services, island, { publicKey, companyName: 'Acme' });
    return users.flatMap(({ kind, name, n }) => (kind === 'ai' && name !== `User ${n}` ? name : []));
  };
  expect(agentsNamedTo(anns)).toEqual(['Mara']);
  expect(agentsNamedTo(office)).toEqual(expect.arrayContaining(['Mara', 'Sol']));
});
