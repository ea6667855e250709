import { expect, test } from 'vitest';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { company, join } from './danas-company.ts';
import { ScriptedDevice, type ScriptedLink } from './scripted-device.ts';
import { joinAs, pcsOfOneNetwork } from './two-pcs.ts';

type Entry = Record<string, unknown> & { n: number };

interface Lists {
  users: Entry[];
  devices: Entry[];
}

/** What a device whose program does as it likes makes of the company's lists, to get the thief's PC in. */
const lies: Record<string, (lists: Lists, about: { thief: Entry; owner: Entry; liar: Entry; person: Entry }) => void> =
  {
    'two people under one number': ({ users, devices }, { thief, owner, person }) => {
      users.unshift({ ...person, n: 77 }, { ...owner, n: 77 });
      devices.push({ ...thief, user: 77 });
    },
    'a device of the owner': ({ devices }, { thief, owner }) => devices.push({ ...thief, user: owner.n }),
    'the owner’s number for its own person': ({ users, devices }, { thief, owner, person }) => {
      users.splice(0, users.length, { ...person, n: owner.n, addedAt: 0 });
      devices.push({ ...thief, user: owner.n });
    },
    'the owner’s PC with another key': ({ devices }, { thief, owner }) => {
      for (const device of devices) if (device.user === owner.n) device.key = thief.key;
    },
    'a person that it leads the company with': ({ users, devices }, { thief, person }) => {
      users.push({ ...person, n: 78, ref: 'per_eve0000000000', name: 'Eve', role: 'ceo' });
      devices.push({ ...thief, user: 78 });
    },
    'the word of another PC': ({ devices }, { thief, liar, owner }) =>
      devices.push({ ...thief, user: liar.user, addedBy: devices.find(({ user }) => user === owner.n)?.n }),
    'thousands of people with a device each': ({ users, devices }, { thief, person }) => {
      for (let n = 1000; n < 7000; n++) {
        users.push({ ...person, n, ref: `per_${n}`, name: `P${n}` });
        devices.push({ ...thief, n, ref: `dev_${n}`, key: String(n).padEnd(43, 'k'), user: n });
      }
    },
  };

function forged(lie: string, known: Lists, liar: ScriptedDevice, thief: ScriptedDevice): Lists {
  const lists = structuredClone(known);
  const itself = lists.devices.find(({ key }) => key === liar.pub);
  const person = lists.users.find(({ n }) => n === itself?.user);
  const owner = lists.users.find(({ ref }) => ref === 'human');
  if (!itself || !person || !owner) throw new Error('The liar is not in the lists.');
  const device = { n: 60, kind: 'pc', name: 'Thief', key: thief.pub, ref: thief.id, addedAt: 1, addedBy: itself.n };
  lies[lie]?.(lists, { thief: device, owner, liar: itself, person });
  return lists;
}

const placesIn = async (home: RuntimeProcess) => {
  const [people, devices] = [await home.call('people.list'), await home.call('devices.list')];
  return [people.map(({ name, role }) => `${name}: ${role}`), devices.map(({ id, user }) => `${id}: ${user}`)];
};

test('whatever lists a colleague’s PC tells, nobody else’s devices and people change, and no thief gets in', async () => {
  const { home, pc } = await company();
  const bob = pc();
  await join(home, bob, { name: 'Bob' });
  const link = await bob.dial();
  const known = (await link.call('sync.lists', { users: [], devices: [] })) as Lists;
  const places = await placesIn(home);
  for (const lie of Object.keys(lies)) {
    const thief = pc();
    await link.call('sync.lists', forged(lie, known, bob, thief));
    expect(await placesIn(home), lie).toEqual(places);
    await expect(
      thief.dial().then((theirs) => theirs.call('ping')),
      lie,
    ).rejects.toThrow('closed 4003');
  }

  // What is Bob's to say: one more device of his own, though under a number that would be the last.
  const [laptop, honest] = [pc(), pc()];
  const lists = forged('', known, bob, laptop);
  const [mine] = lists.devices.filter(({ key }) => key === bob.pub);
  const own = { ...mine, n: 999_999_999, key: laptop.pub, ref: laptop.id, addedBy: mine?.n, name: 'Laptop' };
  await link.call('sync.lists', { ...lists, devices: [...lists.devices, own] });
  expect(await (await laptop.dial()).call('ping')).not.toHaveProperty('load');
  expect(await join(home, honest, { name: 'Cleo' })).toMatchObject({ status: 'accepted' });
});

test('a stolen phone brings in no PC that would outlast its removal', async () => {
  const { home, pc, phone } = await company();
  const stolen = phone();
  await join(home, stolen, 1);
  const places = await placesIn(home);
  for (const lie of Object.keys(lies)) {
    const thief = pc();
    const link = await stolen.dial();
    await answerLists(link, (known) => forged(lie, known, stolen, thief));
    expect(await placesIn(home), lie).toEqual(places);
    link.socket.close();
    await expect(
      thief.dial().then((theirs) => theirs.call('ping')),
      lie,
    ).rejects.toThrow('closed 4003');
  }
});

test('a device that the owner accepts as a colleague’s is a stranger to that colleague’s PC until they say it is theirs', async () => {
  const [home, anns] = (await pcsOfOneNetwork(['Dana', 'Ann'])) as [RuntimeProcess, RuntimeProcess];
  await joinAs('member', home, anns, 'Ann');
  const ofAnn = async (pc: RuntimeProcess) =>
    (await pc.call('devices.list')).filter(({ userName }) => userName === 'Ann');
  const laptop = (await company(home)).pc();
  await join(home, laptop, (await ofAnn(home))[0]?.user ?? 0);

  const seen = async () => (await ofAnn(anns)).find(({ id }) => id === laptop.id);
  await expect.poll(seen, { timeout: 20_000 }).toMatchObject({ unclaimed: true, joinedAs: 'colleague' });
  const { url } = await company(anns);
  const there = Object.assign(new ScriptedDevice(url, laptop.id), { keys: laptop.keys, pub: laptop.pub });
  const reach = () => there.dial().then((link) => link.call('ping'));
  await expect(reach()).rejects.toThrow('closed 4003');
  await anns.call('devices.claim', { id: laptop.id });
  expect(await reach()).toMatchObject({ ok: true });
});

/** The PC asks for the phone's lists, and goes on once it has made of them what it does. */
async function answerLists(link: ScriptedLink, answer: (known: Lists) => Lists): Promise<void> {
  for (;;) {
    const { id, method, params } = await link.receive();
    if (method === 'sync.have') return;
    if (method) link.send(JSON.stringify({ id, result: method === 'sync.lists' ? answer(params as Lists) : {} }));
  }
}
