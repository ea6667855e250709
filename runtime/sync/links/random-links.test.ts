import { expect, test } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { type LinkedPc, LinkedPcs } from './linked-pcs.test-support.ts';

const companies = Number(process.env.COMPANIES ?? 30);
const firstSeed = Number(process.env.SEED ?? 1);

test.each(Array.from({ length: companies }, (_, at) => firstSeed + at))(
  'company %i: whatever calls are lost and links cut, all PCs end with the same records',
  async (seed) => {
    const random = randomNumbers(seed);
    const world = new LinkedPcs();
    const home = world.add('home');
    home.write('s0');
    const ownNumbers = random(3) === 0;
    const pcs = [home, await world.join(home, 'laptop', { ownNumbers }), await world.join(home, 'studio')];
    home.attach();
    let troubles = 12;
    const lost = () => new OstrelError(random(4) ? 'unavailable' : 'timeout', 'The link dropped while the call ran.');
    world.onCall = () => {
      if (troubles > 0 && random(5) === 0 && troubles--) throw lost();
    };
    world.onAnswer = () => {
      if (troubles > 0 && random(5) === 0 && troubles--) throw lost();
    };
    const any = () => pcs[random(pcs.length)] as LinkedPc;
    let words = 0;
    const steps: ((pc: LinkedPc) => unknown)[] = [
      (pc) => pc.write(`s${random(6)}`, `word ${++words}`),
      (pc) => pc.write(`s${random(6)}`, `word ${++words}`),
      (pc) => pc.writeFile(`f${random(3)}`, `word ${++words}`),
      (pc) => pc.files.set(`unnoticed ${++words}`, 'word'),
      (pc) => pc.hire(`agent ${++words}`),
      (pc) => pc.remove(`s${random(6)}`),
      (pc) => world.meet(pc, any()),
      (pc) => world.meet(pc, any()),
      (pc) => world.part(pc, any()),
      (pc) => pc.restart(),
      () => world.settle(100 * random(8)),
      () => world.settle(100 * random(8)),
    ];
    for (let n = 0; n < 40; n++) await steps[random(steps.length)]?.(any());

    troubles = 0;
    // A start looks through what nobody has noticed.
    for (const pc of pcs) for (const other of pcs) world.meet(pc, other);
    for (const pc of pcs) pc.restart();
    await world.settle(100_000);
    const [first, ...others] = pcs.map((pc) => {
      const files = Object.fromEntries([...pc.files].sort());
      return { spaces: pc.spaces, files, numbers: pc.numbers };
    });
    for (const other of others) expect(other).toEqual(first);
  },
);
