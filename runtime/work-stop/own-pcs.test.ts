import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { seededRandom } from '../../common/pointer/seeded-random.ts';
import { secondMs } from '../../common/time/durations.ts';
import { leaveStop } from '../../machine/companies/left-stop.ts';
import { ManualClock } from '../../tests/support/manual-clock.ts';
import { testDevice } from '../../tests/support/numbered-pc.ts';
import { testServices } from '../../tests/support/test-services.ts';
import { settled } from '../../tests/support/test-turns.ts';
import type { PeerHandler } from '../devices/link/peer-method-roles.ts';
import type { Services } from '../services.ts';
import { WorkStopSwitch } from './work-stop-switch.ts';

const names = ['Home', 'Laptop', 'Tower'] as const;
type Name = (typeof names)[number];

/** Three PCs of one person, which the test links and parts. */
async function threePcs() {
  const clock = new ManualClock();
  const handlers = new Map<string, PeerHandler>();
  const away = new Set<string>();
  /** Whose next call to whom is lost, though another link has taken the place of the one that broke. */
  const deaf = new Set<string>();
  const isLinked = (one: string, other: string) => !away.has(one) && !away.has(other);
  const online = new Map<string, (id: string) => unknown>();
  const start = async (name: Name) => {
    const services: Services = await testServices({
      supervisor: { endBackground: async () => 0 },
      devices: {
        register: (method: string, handler: PeerHandler) => void handlers.set(`${name} ${method}`, handler),
        isOnline: (id: string) => isLinked(name, id),
        async call(id: string, method: string, params: unknown) {
          if (!isLinked(name, id) || deaf.delete(`${name} to ${id}`)) throw new Error('The link dropped.');
          return structuredClone(
            await handlers.get(`${id} ${method}`)?.(structuredClone(params), name, new AbortController().signal),
          );
        },
      },
    });
    services.clock = clock;
    services.sync.links = {
      join: (part: { online(id: string): unknown }) => {
        online.set(name, part.online);
        return () => online.delete(name);
      },
    } as never;
    services.pcs.store.patch(services.pcs.self()?.id ?? '', { name });
    for (const other of names) if (other !== name) services.pcs.store.upsert(testDevice(other));
    services.workStop.start();
    return services;
  };
  const pcs = { Home: await start('Home'), Laptop: await start('Laptop'), Tower: await start('Tower') };
  return {
    pcs,
    clock,
    deaf,
    async link(name: Name, isBack: boolean) {
      if (!isBack) {
        away.add(name);
        return;
      }
      away.delete(name);
      for (const other of names) {
        if (other === name || !isLinked(name, other)) continue;
        online.get(name)?.(other);
        online.get(other)?.(name);
      }
      await settled();
    },
    restart(name: Name) {
      const services = pcs[name];
      services.workStop = new WorkStopSwitch(services);
      services.workStop.restore();
      services.workStop.start();
    },
    stopped: () => names.filter((name) => pcs[name].workStop.stopped),
  };
}

test('a Stop holds on all of the person’s PCs, and names those that hear of it only once they are back', async () => {
  const { pcs, link, stopped, restart, clock } = await threePcs();
  await link('Tower', false);
  expect(await pcs.Home.workStop.stop('Phone')).toMatchObject({ stopped: true, unreached: ['Tower'] });
  expect(pcs.Laptop.workStop.current()).toMatchObject({ stoppedFrom: 'Phone', unreached: ['Tower'] });
  restart('Home');
  expect(pcs.Home.workStop.current().unreached).toEqual(['Tower']);
  await link('Tower', true);
  expect([stopped(), pcs.Home.workStop.current().unreached]).toEqual([[...names], undefined]);

  await link('Tower', false);
  // The PC of another CEO keeps the same records, and neither hears of it nor ends it.
  const ann = pcs.Home.people.save({ name: 'Ann', role: 'ceo' });
  const user = pcs.Home.numbers.userOf(ann.id)?.n ?? 0;
  pcs.Home.db.run("UPDATE devices SET user_n = ? WHERE id = 'Laptop'", [user]);
  expect(pcs.Home.pcs.isOwnPc('Laptop')).toBe(true);
  clock.advance(1);
  expect(await pcs.Laptop.workStop.resume()).toMatchObject({ stopped: false });
  expect(pcs.Home.workStop.stopped).toBe(true);
});

test('of Stop and Resume the later press holds everywhere, whoever was away or restarted meanwhile', async () => {
  const { pcs, link, restart, stopped, clock } = await threePcs();
  for (let seed = 1; seed <= 60; seed++) {
    const random = seededRandom(seed);
    const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)] as T;
    let last = stopped().length > 0;
    for (let step = 0; step < 12; step++) {
      clock.advance(1000);
      const name = pick(names);
      const what = pick(['stop', 'resume', 'away', 'back', 'restart'] as const);
      const { workStop } = pcs[name];
      if (what === 'restart') restart(name);
      else if (what === 'away' || what === 'back') await link(name, what === 'back');
      else if (what === 'stop' || workStop.stopped) {
        await workStop[what]();
        last = what === 'stop';
      }
      await settled();
    }
    for (const name of names) await link(name, true);
    expect(stopped(), `seed ${seed}`).toEqual(last ? names : []);
  }
});

test('a stop that was left to a sleeping company is as old as its press: who resumed the work elsewhere since goes on', async () => {
  const { pcs, link, restart, stopped, clock } = await threePcs();
  const { data } = pcs.Laptop.paths;
  writeFileSync(join(data, 'ostrel.db'), '');
  const sleepThrough = async (meanwhile: () => unknown) => {
    await link('Laptop', false);
    leaveStop(data, { dataDir: 'other' }, clock.now());
    clock.advance(1000);
    await meanwhile();
    clock.advance(1000);
    restart('Laptop');
    await link('Laptop', true);
    return stopped();
  };
  const stopAndResume = async () => {
    await pcs.Home.workStop.stop();
    clock.advance(1000);
    await pcs.Home.workStop.resume();
  };
  expect(await sleepThrough(stopAndResume)).toEqual([]);
  expect(await sleepThrough(() => {})).toEqual([...names]);
  // It was stopped before it slept, and has yet to hear of the Resume that came between.
  await link('Laptop', false);
  await pcs.Home.workStop.resume();
  expect(await sleepThrough(() => {})).toEqual([...names]);
});

test('a PC that did not get a press hears of it again while it can be reached', async () => {
  const { pcs, deaf, stopped } = await threePcs();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  deaf.add('Home to Tower').add('Laptop to Tower');
  await pcs.Home.workStop.stop();
  await settled();
  expect([stopped(), pcs.Home.workStop.current().unreached]).toEqual([['Home', 'Laptop'], ['Tower']]);
  await vi.advanceTimersByTimeAsync(5 * secondMs);
  expect([stopped(), pcs.Home.workStop.current().unreached]).toEqual([[...names], undefined]);
});

test('no press from the end of all time keeps the person from the next one', async () => {
  const { pcs, link, stopped, clock } = await threePcs();
  const told = { stopped: true, at: Number.MAX_SAFE_INTEGER };
  await pcs.Laptop.devices.call('Home', 'work.press', told);
  await settled();
  expect(stopped()).toContain('Tower');
  await link('Laptop', false);
  clock.advance(1000);
  await pcs.Home.workStop.resume();
  expect(stopped()).toEqual(['Laptop']);
  clock.advance(1000);
  await pcs.Tower.workStop.stop();
  expect(stopped()).toEqual([...names]);
});
