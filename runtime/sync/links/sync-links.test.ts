import { expect, test, vi } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import { asObjects, type JsonObject } from '../../../common/json.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { type LinkedPc, LinkedPcs } from './linked-pcs.test-support.ts';

async function linkedPcs(...names: string[]) {
  const world = new LinkedPcs();
  const home = world.add('home');
  home.write('a', 'Alpha');
  home.write('b', 'Beta');
  const others: LinkedPc[] = [];
  for (const name of names) others.push(await world.join(home, name));
  home.attach();
  const pcs = [home, ...others];
  for (const pc of pcs) for (const other of pcs) world.meet(pc, other);
  await world.settle();
  return { world, home, laptop: others[0] as LinkedPc, studio: others[1] as LinkedPc };
}

test('a PC that links up gets what the other has, and later changes within half a second', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  expect(laptop.spaces).toEqual({ a: 'Alpha', b: 'Beta' });
  expect([home.links.steady('laptop'), laptop.links.steady('home')]).toEqual([true, true]);

  home.write('c', 'Gamma');
  laptop.write('a', 'Alpha 2');
  laptop.writeFile('note', 'words');
  await world.settle(400);
  const all = { a: 'Alpha 2', b: 'Beta', c: 'Gamma' };
  expect([home.spaces, laptop.spaces, home.files.get('note')]).toEqual([all, all, 'words']);

  const calls = world.calls.length;
  await world.settle(10_000);
  expect(world.calls.length - calls).toBeLessThan(8);
});

test('a new PC takes in records in their order while the next are on their way, and a cut loses none', async () => {
  const { world, home } = await linkedPcs();
  for (let n = 0; n < 3500; n++) home.write(`s${n}`);
  const laptop = await world.join(home, 'laptop');
  let [onTheWay, most, answers] = [0, 0, 0];
  const carriesMany = ({ from, params }: { from: string; params: { units?: unknown } }) =>
    from === 'home' && Array.isArray(params.units) && params.units.length > 100;
  world.onCall = (call) => {
    if (carriesMany(call)) most = Math.max(most, ++onTheWay);
  };
  world.onAnswer = (call) => {
    if (!carriesMany(call)) return;
    onTheWay--;
    if (++answers === 2) throw new Error('cut');
  };
  world.meet(home, laptop);
  await world.settle(20_000);
  expect(most).toBeGreaterThan(1);
  expect(Object.keys(laptop.spaces)).toHaveLength(3502);
  const written = home.services.db.all("SELECT key AS id FROM sync_units WHERE kind = 'spaces' ORDER BY at, c");
  expect(laptop.services.db.all('SELECT id FROM spaces ORDER BY rowid')).toEqual(written);
});

test('a file that only the link-up with one PC brings to light reaches the others too', async () => {
  const { world, home, laptop, studio } = await linkedPcs('laptop', 'studio');
  home.files.set('found', 'words');
  world.part(home, studio);
  world.part(laptop, studio);
  world.meet(home, studio);
  await world.settle();
  expect([studio.files.get('found'), laptop.files.get('found')]).toEqual(['words', 'words']);
});

test('what a locked keychain holds back comes once it is open, though all else was taken in before', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  world.part(home, laptop);
  home.writeFile('key', 'words');
  await world.settle();
  home.files.set('key', 'locked');
  home.write('c', 'Gamma');
  world.meet(home, laptop);
  await world.settle();
  expect([laptop.spaces.c, laptop.files.get('key')]).toEqual(['Gamma', undefined]);

  world.part(home, laptop);
  home.files.set('key', 'words');
  world.meet(home, laptop);
  await world.settle();
  expect(laptop.files.get('key')).toBe('words');
});

test('a record that breaks each call stays behind alone; one that was under way when cables were pulled does not', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  const breaks = (id: string, code: 'internal' | 'unavailable') => {
    world.onCall = ({ method, params }) => {
      const units = method === 'sync.units' ? (params.units as { id: string }[]) : [];
      if (units.some((unit) => unit.id === id)) throw new OstrelError(code, 'It broke.');
    };
  };
  breaks('c5', 'internal');
  for (let n = 0; n < 10; n++) home.write(`c${n}`);
  await world.settle(120_000);
  expect(Object.keys(laptop.spaces)).toEqual(['a', 'b', ...[0, 1, 2, 3, 4, 6, 7, 8, 9].map((n) => `c${n}`)]);
  expect(home.links.steady('laptop')).toBe(true);

  breaks('d', 'unavailable');
  home.write('d');
  await world.settle(5000);
  world.onCall = () => {};
  await world.settle(60_000);
  expect(laptop.spaces.d).toBe('d');
});

test('no words wait for a large file, whether the link stands or comes up', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  let arrive = () => {};
  world.onCall = (call) => hasFiles(call) && new Promise<void>((resolve) => (arrive = resolve));
  for (const film of ['first', 'second']) {
    if (film === 'second') world.part(home, laptop);
    home.writeFile(film, 'pictures');
    world.meet(home, laptop);
    await world.settle();
    home.write('a', `While the ${film} film is on its way`);
    await world.settle(500);
    expect([laptop.spaces.a, laptop.files.get(film)]).toEqual([home.spaces.a, undefined]);
    // Cut off now, the device would still say that it lacks the film.
    expect(claimsAll(laptop, home)).toBe(false);
    arrive();
    await world.settle();
    expect([laptop.files.get(film), claimsAll(laptop, home)]).toEqual(['pictures', true]);
  }
});

test('a large file that comes nearer with each try arrives in the end', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  let tries = 0;
  world.onCall = (call) => {
    if (!hasFiles(call) || ++tries > 12) return;
    home.links.gavePiece('laptop');
    throw new OstrelError('unavailable', 'The link dropped while the call ran.');
  };
  home.writeFile('film', 'pictures');
  for (let minutes = 0; minutes < 60 && !laptop.files.has('film'); minutes++) await world.settle(60_000);
  expect([tries, laptop.files.get('film')]).toEqual([13, 'pictures']);
});

function hasFiles({ method, params }: { method: string; params: JsonObject }): boolean {
  return method === 'sync.units' && asObjects(params.units).some(({ k }) => k === 'file');
}

/** Whether `pc` says that it has all that the other has written. */
function claimsAll(pc: LinkedPc, other: LinkedPc): boolean {
  const [held, written] = [pc, other].map(({ services }) => services.sync.records.vector());
  return Object.entries(written ?? {}).every(([source, counter]) => (held?.[source] ?? 0) >= counter);
}

test('a device that has not exchanged the lists of numbers, or belongs to nobody here, is not listened to', async () => {
  const { home, laptop } = await linkedPcs('laptop');
  const units = { units: [{ k: 'spaces', id: 'x', v: '1.2.99', at: 9, s: { id: 'x', name: 'X' } }] };
  const send = (caller: string) => home.methods['sync.units']?.(units, caller);
  home.restart();
  await expect(send(laptop.name)).rejects.toThrow('exchanged first');
  await expect(send('stranger')).rejects.toThrow('takes no sync from that device');
  expect(home.spaces.x).toBeUndefined();
});

test('who let a device in is known on all PCs, though the lists were on their way when it came', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  world.part(home, laptop);
  const studio = world.add('studio');
  world.onCall = ({ from, method }) => {
    if (from === 'laptop' && method === 'sync.lists') laptop.know(studio);
  };
  world.meet(home, laptop);
  await world.settle();
  const letInBy = ({ services: { numbers } }: LinkedPc) =>
    numbers.device(numbers.deviceByRef('studio')?.addedBy ?? 0)?.ref;
  expect([home, laptop].map(letInBy)).toEqual(['laptop', 'laptop']);
});

test('a member’s PC brings in devices of that member alone, and stops nobody by what it says to have seen', async () => {
  const { home } = await linkedPcs('laptop');
  const ann = home.addMember('per_ann', 'anns-pc');
  const { numbers } = home.services;
  const own = numbers.lists();
  const annsPc = numbers.deviceByRef('anns-pc')?.n;
  const device = (name: string, user: number, more: object = {}) => {
    const publicKey = testDevice(name).publicKey;
    return { user, kind: 'pc', name, key: publicKey, ref: name, addedBy: annsPc, addedAt: 1, ...more };
  };
  const said = {
    users: [...own.users, { n: 50, ref: 'per_bob', kind: 'human', name: 'Bob', role: 'ceo', status: 'active' }],
    devices: [
      ...own.devices,
      device('anns-phone', ann, { n: 20, kind: 'phone' }),
      device('by-the-owner', ann, { n: 24, addedBy: 1 }),
      device('of-the-owner', 1, { n: 21 }),
      device('of-bob', 50, { n: 22 }),
      // The owner's laptop by its key, as a device of Ann's.
      device('laptop', ann, { n: 23, ref: 'twin' }),
    ],
  };
  await home.methods['sync.lists']?.(said, 'anns-pc');
  expect(numbers.devices().map(({ ref, user, addedBy }) => [ref, user, addedBy])).toEqual([
    ['home', 1, undefined],
    ['laptop', 1, 1],
    ['anns-pc', ann, 1],
    ['anns-phone', ann, annsPc],
  ]);
  expect(numbers.userOf('per_bob')).toBeUndefined();

  const last = 999_999_999_999_999;
  await home.methods['sync.have']?.(
    { seen: { '1.1': last }, all: { 1: { '1.1': last }, 2: { '1.1': last } } },
    'anns-pc',
  );
  home.write('c');
  home.services.sync.records.settle();
  expect(home.services.sync.records.units.get('spaces', 'c')?.v).toMatch(/^1\.1\.\d{1,3}$/);
  expect(home.services.sync.records.seen.of(2)['1.1']).toBeLessThan(1000);
});

test('nobody gives up their number for somebody whom a member’s PC calls older than the company', async () => {
  const { home } = await linkedPcs('laptop');
  home.hire('Mara');
  const { numbers } = home.services;
  const [ann, before] = [home.addMember('per_ann', 'anns-pc'), { ...home.numbers }];
  home.services.db.run('UPDATE users SET added_at = ? WHERE n = ?', [home.services.clock.now() + 1, ann]);
  const { users, devices } = numbers.lists();
  const eve = { name: 'Eve', ref: 'per_eve', kind: 'human', role: 'member', status: 'active', addedAt: 0 };
  const pc = { name: 'Eve', ref: 'Eve', kind: 'pc', user: ann, key: testDevice('Eve').publicKey, addedAt: 0 };
  // In the places of Mara and the laptop.
  const said = {
    users: users.map((user) => (user.kind === 'ai' ? { ...eve, n: user.n } : user)),
    devices: devices.map((device) => (device.ref === 'laptop' ? { ...pc, n: device.n } : device)),
  };
  await home.methods['sync.lists']?.(said, 'anns-pc');
  expect(home.numbers).toMatchObject(before);
});

test('a member who becomes CEO still has only a part of the records on their PC, which vouches for no more', async () => {
  const { home } = await linkedPcs('laptop');
  const { db, numbers, sync, clock } = home.services;
  const ann = home.addMember('per_ann', 'anns-pc');
  await home.methods['sync.lists']?.({ users: [], devices: [] }, 'anns-pc');
  db.run('UPDATE people SET scopes = ?', [JSON.stringify({ role: 'ceo', since: clock.now() + 1 })]);
  const own = `${ann}.${numbers.deviceByRef('anns-pc')?.n}`;
  await home.methods['sync.units']?.({ units: [], seen: { '1.2': 900, [own]: 7 } }, 'anns-pc');
  const { '1.2': ofLaptop = 0, [own]: ofAnn } = sync.records.vector();
  expect([ofLaptop < 900, ofAnn]).toEqual([true, 7]);
});

test('a PC that joins with a phone of its own takes the company’s history for what it is', async () => {
  const world = new LinkedPcs();
  const home = world.add('home');
  home.write('a', 'Alpha');
  const laptop = await world.join(home, 'laptop');
  const { numbers, pcs, sync } = laptop.services;
  const phone = pcs.store.upsert(testDevice('phone', { kind: 'phone', user: 1, pairedAt: 1 })).n ?? 0;
  const self = numbers.self()?.device ?? 0;
  numbers.setAddedBy([phone], self);
  sync.records.seen.raise(self, { [`1.${phone}`]: 4 });
  home.attach();
  world.meet(home, laptop);
  await world.settle();
  const sent = world.calls.filter(({ from, method }) => from === 'home' && method === 'sync.units');
  expect(sent.flatMap(({ params }) => params.units)).toMatchObject([{ id: 'a', f: 1 }]);
});

test('a PC whose app is older keeps nothing from the others, and has all once it is updated', async () => {
  const world = new LinkedPcs();
  const home = world.add('home');
  const [laptop, studio] = [await world.join(home, 'laptop'), await world.join(home, 'studio')];
  laptop.lacks = 'spaces';
  laptop.restart();
  home.attach();
  const meet = async (one: LinkedPc, other: LinkedPc) => {
    world.meet(one, other);
    await world.settle();
    world.part(one, other);
  };
  home.write('a', 'Alpha');
  home.writeFile('note', 'words');
  await meet(home, laptop);
  await meet(laptop, studio);
  expect([studio.spaces, studio.files.get('note')]).toEqual([{}, 'words']);
  await meet(home, studio);
  expect(studio.spaces).toEqual({ a: 'Alpha' });
  laptop.lacks = '';
  laptop.restart();
  await meet(laptop, studio);
  expect(laptop.spaces).toEqual({ a: 'Alpha' });
});

test('what a newer app writes in another form comes once this one is updated', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  world.onCall = ({ to, params }) => {
    for (const unit of to === 'laptop' && Array.isArray(params.units) ? params.units : [])
      if (unit.id === 'new') Object.assign(unit, { s: ['in a new form'] });
  };
  home.write('new', 'Newer');
  home.write('c', 'Gamma');
  await world.settle();
  expect([laptop.spaces.new, laptop.spaces.c]).toEqual([undefined, 'Gamma']);
  world.onCall = () => {};
  laptop.version = '2.1.0';
  laptop.restart();
  await world.settle();
  expect(laptop.spaces).toEqual(home.spaces);
});

test('the person hears of a file whose path is too long for their other PCs', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  home.writeFile(`memory/${'long '.repeat(250)}/notes.md`, 'words');
  home.writeFile('note', 'words');
  await world.settle();
  expect([...laptop.files.keys()]).toEqual(['note']);
  expect(home.notices).toEqual([expect.stringMatching(/path is too long for your other PCs.*notes\.md$/)]);
});

test('a PC that still counts by itself takes its place in the company that it joined, and in no other', async () => {
  const world = new LinkedPcs();
  const [home, anns] = [world.add('home'), world.add('anns-pc')];
  const ann = home.addMember('per_ann', 'anns-pc');
  anns.know(home, { joinedAs: 'colleague', user: undefined });
  anns.attach();
  home.attach();
  const ask = (ours: unknown) => world.call('anns-pc', 'home', 'sync.lists', ours);
  await expect(anns.links.numbers.ask({ id: 'home' }, ask)).rejects.toThrow('it may not place this device');
  expect(anns.services.numbers.self()).toEqual({ user: 1, device: 1 });

  anns.know(home, { joinedAs: 'employee', user: undefined });
  anns.links.online('home');
  await world.settle();
  expect(anns.services.numbers.self()).toEqual({ user: ann, device: 2 });
  expect(anns.links.steady('home')).toBe(true);
});

test('after days of records that did not fit, one that fails for a moment still comes, with no new link', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  for (let day = 0; day < 6; day++) {
    home.write('a', `refused ${day}`);
    await world.settle(10_000);
  }
  home.write('a', 'Alpha');
  await world.settle();
  vi.spyOn(laptop.files, 'set').mockImplementationOnce(() => {
    throw new Error('The disk is busy.');
  });
  home.writeFile('note', 'words');
  await world.settle(10_000);
  expect(laptop.files.get('note')).toBe('words');
});

test('what another program or a locked keychain holds up for an hour comes afterwards, over the same link', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  const busy = vi.spyOn(laptop.files, 'set').mockImplementation(() => {
    throw new Error('The file is open in another program.');
  });
  world.part(home, laptop);
  home.writeFile('letter', 'words');
  home.writeFile('key', 'value');
  await world.settle();
  home.files.set('key', 'locked');
  world.meet(home, laptop);
  await world.timers.pass(hourMs);
  expect(home.links.untaken('laptop')).toEqual(['file']);
  busy.mockRestore();
  home.files.set('key', 'value');
  await world.timers.pass(hourMs / 2);
  expect([laptop.files.get('letter'), laptop.files.get('key')]).toEqual(['words', 'value']);
  expect(home.links.untaken('laptop')).toEqual([]);
});

test('a full disk ends nothing, and what was written goes out once there is room', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  const full = vi.spyOn(home.services.sync.records, 'settle').mockImplementation(() => {
    throw new Error('database or disk is full');
  });
  home.write('c');
  await world.settle();
  full.mockRestore();
  home.write('d');
  await world.settle();
  expect(laptop.spaces).toMatchObject({ c: 'c', d: 'd' });
});

test.each([
  ['less', ['new']],
  ['more', ['new 1', 'new 2', 'new 3', 'new 4', 'new 5']],
  ['more, and the last record again', ['new 1', 'new 2', 'new 3', 'new 4', 'z']],
  ['the same records again', ['x', 'y', 'z']],
])(
  'a PC whose whole disk was set back gets what it lost, and gives what it has written since: %s',
  async (_, since) => {
    const { world, home, laptop } = await linkedPcs('laptop');
    const { sync } = laptop.services;
    const setBack = diskOf(laptop);
    for (const id of ['x', 'y', 'z']) laptop.write(id);
    await world.settle();
    world.part(home, laptop);
    setBack();
    for (const id of since) laptop.write(id, `${id} since`);
    sync.records.settle();
    world.meet(home, laptop);
    await world.settle();
    const all = [...new Set(['a', 'b', ...since, 'x', 'y', 'z'])].sort();
    expect(Object.keys(home.spaces).sort()).toEqual(all);
    expect(home.spaces).toMatchObject(Object.fromEntries(since.map((id) => [id, `${id} since`])));
    expect(laptop.spaces).toEqual(home.spaces);
  },
);

test('a PC that was set back counts on once, though one that is linked knew nothing of what it lost', async () => {
  const { world, home, laptop, studio } = await linkedPcs('laptop', 'studio');
  const setBack = diskOf(laptop);
  world.part(home, laptop);
  world.part(home, studio);
  for (const id of ['x', 'y', 'z']) laptop.write(id);
  await world.settle();
  world.part(laptop, studio);
  setBack();
  laptop.write('new');
  for (const other of [home, studio, home, studio, home]) {
    world.part(laptop, other);
    world.meet(laptop, other);
    await world.settle();
  }
  expect(laptop.services.numbers.counter()).toBeGreaterThan(1_000_000);
  expect(laptop.services.numbers.counter()).toBeLessThan(2_001_000);
  expect([home.spaces, studio.spaces]).toEqual([laptop.spaces, laptop.spaces]);
});

/** The data as it is now; whoever calls it puts that back behind the app's back. */
function diskOf(pc: LinkedPc): () => void {
  const { db } = pc.services;
  const tables = ['spaces', 'sync_units', 'sync_seen', 'stamp_counters', 'kv'];
  const disk = tables.map((table) => db.all<Record<string, string>>(`SELECT * FROM ${table}`));
  return () => {
    for (const [at, table] of tables.entries()) {
      db.run(`DELETE FROM ${table}`);
      insertRows(db, table, ...(disk[at] ?? []));
    }
    db.run('DELETE FROM sync_marks');
    pc.restart();
  };
}

test('two PCs that hold the same old records find the few that differ without sending all', async () => {
  const world = new LinkedPcs();
  const [home, laptop] = [world.add('home'), world.add('laptop')];
  for (let n = 0; n < 300; n++) for (const pc of [home, laptop]) pc.write(`s${n}`);
  home.write('s7', 'other words');
  home.write('only at home');
  home.know(laptop);
  laptop.know(home);
  for (const pc of [home, laptop]) pc.attach();
  for (const pc of [home, laptop]) for (const other of [home, laptop]) if (pc !== other) pc.links.online(other.name);
  await world.settle();
  expect(laptop.spaces).toEqual(home.spaces);
  expect(laptop.spaces.s7).toBe('other words');
  expect(world.sent('home', 'laptop').length + world.sent('laptop', 'home').length).toBeLessThan(40);
});

test('a PC has heard another one out only when all has come, however slow that one is, or how often the link breaks', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  const heard = (pc: LinkedPc, other: LinkedPc) => {
    let had: string | undefined;
    void pc.links.heard(other.name).then((isAll) => (had = isAll ? pc.spaces.c : 'cut'));
    return () => had;
  };
  await world.settle();
  expect([await home.links.heard('laptop'), await laptop.links.heard('home')]).toEqual([true, true]);

  world.part(home, laptop);
  laptop.write('c', 'Gamma');
  const waiting: (() => void)[] = [];
  world.onCall = ({ from, method }) => {
    if (from === 'laptop' && method === 'sync.units') return new Promise<void>((resolve) => waiting.push(resolve));
  };
  world.meet(home, laptop);
  const first = heard(home, laptop);
  await world.settle();
  expect([home.links.steady('laptop'), first()]).toEqual([true, undefined]);

  // What was sent over the old link arrives, and says nothing of what has changed since.
  world.part(home, laptop);
  laptop.write('c', 'Gamma 2');
  world.meet(home, laptop);
  const second = heard(home, laptop);
  await world.settle(100);
  waiting.shift()?.();
  await world.settle();
  expect([first(), second()]).toEqual(['cut', undefined]);
  world.onCall = () => {};
  for (const go of waiting) go();
  await world.settle(5000);
  expect(second()).toBe('Gamma 2');
});
