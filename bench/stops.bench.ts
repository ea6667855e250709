// The longest time without an answer in an old, large company, while things happen that once held it up.
// BENCH_SCENE=memory picks the scenes with that word.

import { minuteMs, secondMs } from '../common/time/durations.ts';
import { waitAtMost } from '../common/time/wait-at-most.ts';
import { connectScriptedModel } from '../tests/support/scripted-company.ts';
import { report } from './measure.ts';
import { CompanyAtWork } from './stops/company-at-work.ts';
import { fillOldCompany } from './stops/old-company.ts';
import { fillsLog, scenes } from './stops/scenes.ts';
import { withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const longestSceneMs = 2 * minuteMs;
const aimOf = (label: string) => ({ label: 'the aim', value: label === fillsLog ? 200 : 100 });

export function run(): Promise<void> {
  const word = process.env.BENCH_SCENE ?? '';
  const wanted = Object.entries(scenes).filter(([label]) => label.includes(word));
  return withFolder(async (data) => {
    const company = await withServices(data, fillOldCompany);
    const model = await CompanyAtWork.startModel();
    const work = new CompanyAtWork(data, company, model);
    let worst = { value: 0, aim: aimOf('') };
    try {
      await work.start();
      await connectScriptedModel(work.runtime, model);
      for (const [label, scene] of wanted) {
        // What an earlier scene wrote is no matter of this one.
        work.withData((db) => db.exec('PRAGMA wal_checkpoint(TRUNCATE)'));
        await work.watch.longest(longestSceneMs);
        const isOver = await waitAtMost(longestSceneMs, scene(work));
        const longest = await work.watch.longest(isOver ? 10 * secondMs : 0);
        const value = longest ?? longestSceneMs;
        const aim = aimOf(label);
        if (value > worst.value) worst = { value, aim };
        report('ms', { label: longest === undefined ? `${label} (given up)` : label, value }, aim);
        if (longest !== undefined && isOver) continue;
        await work.stop();
        await work.start();
      }
    } finally {
      await work.stop();
      await model.close();
    }
    report('ms', { label: 'THE LONGEST TIME WITHOUT AN ANSWER', value: worst.value }, worst.aim);
  });
}
