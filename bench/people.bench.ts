import { join } from 'node:path';
import { newId } from '../common/ids.ts';
import { sha256Hex, toBase64Url } from '../machine/encodings.ts';
import { ensureUserNumber } from '../runtime/numbers/ensure-user-number.ts';
import { newPerson } from '../runtime/org/people/person-edit.ts';
import type { Services } from '../runtime/services.ts';
import { newKeyPair, rawPublicKey } from '../runtime/storage/devices/keys.ts';
import { report, timeOf } from './measure.ts';
import { withFolder, withRuntimeOn } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const people = Number(process.env.BENCH_PEOPLE ?? 2500);
const pcs = Number(process.env.BENCH_PCS ?? 200);

/** The built runtime on a company of many people, whose PCs are all away. */
export async function run(): Promise<void> {
  const startOf = (fill: (services: Services) => void) =>
    withFolder(async (folder) => {
      const data = join(folder, 'data');
      await withServices(data, (services) => {
        services.settings.update({ profile: { name: 'Dana', company: 'Acme' }, onboarding: { completed: true } });
        services.db.tx(() => fill(services));
      });
      let [started, settled] = [0, 0];
      const begun = performance.now();
      await withRuntimeOn(
        data,
        async (runtime) => {
          started = performance.now() - begun;
          // The island starts beside the first answers.
          settled = await timeOf(async () => {
            for (let n = 0; n < 20; n++) await runtime.call('people.list');
          });
        },
        { peer: 'lan' },
      );
      return { started, settled };
    });
  const [many, none] = [await startOf(fillCompany), await startOf(() => {})];
  const label = `start with ${people} people and ${pcs} PCs`;
  report('ms', { label, value: many.started }, { label: 'an empty company', value: none.started });
  report(
    'ms',
    { label: '20 lists of people right after it', value: many.settled },
    { label: 'an empty company', value: none.settled },
  );
}

export function fillCompany({ db, people: team, pcs: devices, clock }: Services): void {
  const now = clock.now();
  for (let n = 0; n < people; n++) {
    const person = newPerson(newId('per', now), `Person ${n}`, now);
    team.repo.save({ ...person, status: 'active', joinedAt: now });
    ensureUserNumber(db, person.id, 'human', now);
    if (n >= pcs) continue;
    const key = rawPublicKey(newKeyPair().publicKey);
    devices.store.upsert({
      id: newId('dev', now),
      name: `PC ${n}`,
      kind: 'pc',
      role: 'home',
      self: false,
      status: 'offline',
      publicKey: toBase64Url(key),
      fingerprint: sha256Hex(key),
      addresses: [],
      caps: {},
      pairedAt: now,
      personId: person.id,
    });
  }
}
